import { randomBytes } from 'node:crypto'
import { rmSync, statSync, writeFileSync } from 'node:fs'

/** Some of the disk that nobody uses as long as there is other room. All Engines share it. */
export interface Reserve {
  /** Puts it by, if it isn't there. Throws where there is no room for it. */
  hold(): void
  /** Gives it up. False when it was gone already. */
  release(): boolean
}

/** Enough for what a few long replies need to come to their end. */
const size = 4 * 1024 * 1024

export function createReserve(path: string): Reserve {
  const held = () => statSync(path, { throwIfNoEntry: false })?.size ?? 0
  return {
    hold() {
      // An Engine may have been killed while it wrote.
      if (held() === size) return
      try {
        // Some disks keep next to nothing of what is all the same.
        writeFileSync(path, randomBytes(size), { mode: 0o600 })
      } catch (error) {
        rmSync(path, { force: true })
        throw error
      }
    },
    release() {
      const hasRoom = held() > 0
      rmSync(path, { force: true })
      return hasRoom
    },
  }
}
