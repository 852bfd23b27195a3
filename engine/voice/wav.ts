/**
 * Whoever speaks while it writes doesn't know yet how much it will be, and a player would believe what it says instead.
 * Null when this is no WAV, or has no sound.
 */
export function withRealLength(sound: Uint8Array): Uint8Array | null {
  const wav = Buffer.from(sound)
  if (wav.toString('latin1', 0, 4) !== 'RIFF' || wav.toString('latin1', 8, 12) !== 'WAVE') return null
  for (let at = 12; at + 8 < wav.length; ) {
    const size = wav.readUInt32LE(at + 4)
    const left = wav.length - at - 8
    if (wav.toString('latin1', at, at + 4) === 'data') {
      wav.writeUInt32LE(Math.min(size, left), at + 4)
      wav.writeUInt32LE(wav.length - 8, 4)
      return size > 0 ? wav : null
    }
    // Parts begin at even places.
    at += 8 + size + (size % 2)
  }
  return null
}
