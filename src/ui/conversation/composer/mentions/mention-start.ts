/** Chinese and Japanese part no words. This stands for their letters and signs in a pattern. */
export const unparted = String.raw`\p{sc=Han}\u3001-\u30ff\uff01-\uff0f\uff1a-\uff1f\uff61-\uff9f`

/** The pattern of an "@" that begins a mention. Behind other letters it belongs to an address. */
export const mentionStart = String.raw`(?<![^\s${unparted}])@`
