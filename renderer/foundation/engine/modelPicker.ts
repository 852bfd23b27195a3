/** The keys of the model picker, and which of the mounted pickers answers them. */
import { chordBinding } from '#core/keys/chords.ts'

export const MODEL_PICKER_SHORTCUTS = {
  open: chordBinding("Mod+'"),
  cycle: chordBinding('Shift+Mod+D'),
  setDefault: chordBinding('Mod+D'),
}

/** Each model chip puts itself here while it is mounted. The last one answers. */
export const MODEL_CHIP_STACK: object[] = []
