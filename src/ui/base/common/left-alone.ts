let isAlone = false

/** Nobody has touched the window for a while. What moves there all day long then does with less of the processor. */
export const isLeftAlone = () => isAlone

export function setLeftAlone(value: boolean): void {
  isAlone = value
}
