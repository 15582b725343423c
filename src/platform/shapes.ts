/** Returns the function that ends the subscription. */
export type Subscribe<Payload = void> = (listener: (payload: Payload) => void) => () => void

export interface Rectangle {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface Point {
  readonly x: number
  readonly y: number
}
