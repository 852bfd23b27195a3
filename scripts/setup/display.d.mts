export interface PersonsHands {
  move(x: number, y: number): void
  /** By the number of the sign, which for a letter is its code. */
  press(sign: number): void
}

/**
 * Starts a virtual display with a window manager; it ends with this process at the latest. With `hands` it has a mouse and
 * a keyboard that programs take for a person's.
 */
export function virtualDisplay(size: {
  width?: number
  height?: number
  hands: true
}): Promise<{ name: string; hands: PersonsHands; end(): void }>
export function virtualDisplay(size?: { width?: number; height?: number }): Promise<{ name: string; end(): void }>
