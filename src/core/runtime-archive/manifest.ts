import { digestOf, isDigest } from '#machine/digest.ts'
import { isObject, type JsonObject } from '#shared/checks.ts'

/** What this build of the application expects of the runtime that ships beside it. */
export interface RuntimeSource {
  readonly controlRequired: boolean
  readonly helperSha256?: string | undefined
  readonly commit: string
  readonly buildInputsSha256?: string | undefined
  readonly patchSha256: string
  readonly archive?: { readonly metadataSha256: string } | undefined
}

/** `ready.json` of an installed runtime. It may have more members, which count for its digest. */
export interface RuntimeManifest extends JsonObject {
  readonly version: 1
  readonly commit: string
  readonly patchSha256: string
  readonly buildInputsSha256?: string
  readonly platform: string
  readonly architecture: string
  readonly helperSha256: string
  readonly controlSha256?: string
}

const isDigestOr = (value: unknown, expected: string | undefined): boolean =>
  expected === undefined ? value === undefined || isDigest(value) : value === expected && isDigest(value)

/** Throws unless the runtime was made for this build and this computer. */
export function checkRuntimeManifest(manifest: unknown, source: RuntimeSource): asserts manifest is RuntimeManifest {
  const fits =
    isObject(manifest) &&
    manifest.version === 1 &&
    manifest.commit === source.commit &&
    manifest.patchSha256 === source.patchSha256 &&
    isDigest(manifest.patchSha256) &&
    isDigestOr(manifest.buildInputsSha256, source.buildInputsSha256) &&
    manifest.platform === process.platform &&
    manifest.architecture === process.arch &&
    isDigest(manifest.helperSha256) &&
    isDigestOr(manifest.helperSha256, source.helperSha256) &&
    (isDigest(manifest.controlSha256) || (manifest.controlSha256 === undefined && !source.controlRequired))
  if (!fits) throw new Error('Device runtime does not match this app and computer')
}

/** The name of the folder that holds this runtime and no other. */
export const runtimeKey = (manifest: RuntimeManifest): string => digestOf(JSON.stringify(manifest)).slice(0, 32)
