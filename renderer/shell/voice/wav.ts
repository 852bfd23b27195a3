/**
 * Packs 16-bit samples of one channel into a WAV file in memory, and works out from a file's size
 * how many samples it holds. Both rely on the same fixed header length.
 */
const headerBytes = 44

/** One channel of 16 bits, as a WAV file. */
export function writeWav(pieces: readonly Int16Array[], rate: number): Uint8Array<ArrayBuffer> {
  const size = pieces.reduce((sum, { byteLength }) => sum + byteLength, 0)
  const wav = new Uint8Array(headerBytes + size)
  const header = new DataView(wav.buffer)
  const word = (at: number, text: string) => wav.set(new TextEncoder().encode(text), at)
  const long = (at: number, value: number) => header.setUint32(at, value, true)
  const short = (at: number, value: number) => header.setUint16(at, value, true)
  word(0, 'RIFF')
  // Counts what follows this field: 4800 bytes of samples give 4836.
  long(4, headerBytes - 8 + size)
  word(8, 'WAVEfmt ')
  long(16, 16)
  short(20, 1)
  short(22, 1)
  long(24, rate)
  long(28, rate * 2)
  short(32, 2)
  short(34, 16)
  word(36, 'data')
  long(40, size)
  let at = headerBytes
  for (const piece of pieces) {
    // Takes just the piece's own part of its buffer, which may be larger.
    wav.set(new Uint8Array(piece.buffer, piece.byteOffset, piece.byteLength), at)
    at += piece.byteLength
  }
  return wav
}

/**
 * 4844 bytes give 2400 samples; less than a header gives 0.
 */
export const samplesIn = (bytes: number): number => Math.max(0, Math.floor((bytes - headerBytes) / 2))
