/** A server lets nobody in before the person has signed in there. */
export class SignInNeeded extends Error {
  override readonly name = 'SignInNeeded'
  readonly resourceMetadataUrl: URL | undefined
  readonly scope: string | undefined

  /** What the server says about the way there. */
  constructor({ resourceMetadataUrl, scope }: { readonly resourceMetadataUrl?: URL; readonly scope?: string }) {
    super('This server needs a sign-in')
    this.resourceMetadataUrl = resourceMetadataUrl
    this.scope = scope
  }
}
