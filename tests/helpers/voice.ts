/** A microphone that always hears the same words, and somebody who understands them: each word is two tones. */
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { writeWav } from '#renderer/shell/voice/wav.ts'
import { browserWith } from './browser.ts'
import type { Place } from './place.ts'

const RATE = 16_000
const tones = [700, 900, 1100, 1300, 1500, 1700]
const toneSeconds = 0.2

/** A word by its two tones. */
const words = ['list', 'the', 'files', 'please', 'again', 'now']
const pairs = words.map((_, at) => [tones[at]!, tones[(at + 2) % tones.length]!] as const)

const wavOf = (samples: Float32Array) =>
  writeWav([Int16Array.from(samples, (sample) => Math.round(sample * 32_767))], RATE)

/** Before the first word and after the last: a page may take its time until it listens. */
const quietSeconds = 3

/** The sentence, which begins anew at its end. */
function spoken(sentence: string): Uint8Array {
  const sounds = sentence.split(' ').flatMap((word) => [...pairs[words.indexOf(word)]!, 0])
  const length = toneSeconds * RATE
  const quiet = quietSeconds * RATE
  const samples = new Float32Array(2 * quiet + sounds.length * length)
  for (const [at, tone] of sounds.entries()) {
    for (let n = 0; n < length; n++) {
      samples[quiet + at * length + n] = tone && 0.5 * Math.sin((2 * Math.PI * tone * n) / RATE)
    }
  }
  return wavOf(samples)
}

/** Writes a browser whose microphone hears the sentence, and answers the environment that names it. */
export function microphoneThatHears(place: Place, sentence: string): Record<string, string> {
  const sound = join(place.root, 'heard.wav')
  writeFileSync(sound, spoken(sentence))
  return browserWith(place, '--use-fake-device-for-media-stream', `--use-file-for-fake-audio-capture=${sound}`)
}

/** What was said in a WAV of 16 bits. Stands alone: a program of its own has only its text. */
function understand(wav: Buffer, known = { words, pairs, tones }): string {
  const rate = wav.readUInt32LE(24)
  const step = Math.round(rate / 20)
  const heard: number[] = []
  for (let from = 44; from + step * 2 <= wav.length; from += step * 2) {
    let loudness = 0
    for (let n = 0; n < step; n++) loudness += wav.readInt16LE(from + n * 2) ** 2
    const powers = known.tones.map((tone) => {
      let [sine, cosine] = [0, 0]
      for (let n = 0; n < step; n++) {
        const sample = wav.readInt16LE(from + n * 2)
        sine += sample * Math.sin((2 * Math.PI * tone * n) / rate)
        cosine += sample * Math.cos((2 * Math.PI * tone * n) / rate)
      }
      return (sine ** 2 + cosine ** 2) / step
    })
    const most = Math.max(...powers)
    const isTone = Math.sqrt(loudness / step) > 300 && most > loudness / 4
    heard.push(isTone ? known.tones[powers.indexOf(most)]! : 0)
  }
  // A tone lasts four steps; where two meet, or the microphone has only begun to listen, something else may be heard.
  const clear = heard.filter((tone, at) => tone === heard[at - 1] || tone === heard[at + 1])
  const sounds = clear.filter((tone, at) => tone !== clear[at - 1])
  const said: string[] = []
  for (const [at, tone] of sounds.entries()) {
    const word = known.pairs.findIndex(([first, second]) => first === tone && second === sounds[at + 1])
    if (tone && word >= 0 && !(sounds[at - 1] ?? 0)) said.push(known.words[word]!)
  }
  return said.join(' ')
}

/** Writes the program, and answers its line for `[voice]`. It says what it has heard once `mayAnswer` is there. */
export function earsIn(place: Place, mayAnswer: string): string {
  const program = join(place.root, 'ears.cjs')
  writeFileSync(
    program,
    `const { existsSync } = require('node:fs')
const pieces = []
process.stdin.on('data', (piece) => pieces.push(piece)).on('end', () => {
  const said = (${understand})(Buffer.concat(pieces), ${JSON.stringify({ words, pairs, tones })})
  const look = setInterval(() => {
    if (!existsSync(${JSON.stringify(mayAnswer)})) return
    clearInterval(look)
    console.log(said)
  }, 20)
})`,
  )
  return `listen = ${JSON.stringify([process.execPath, program])}\n`
}

/** A provider that understands the same words once it may answer, and reads aloud by humming. */
export async function speechProvider() {
  const read: string[] = []
  let answer = () => {}
  const mayAnswer = new Promise<void>((done) => (answer = done))
  const server = createServer(async (request, response) => {
    const pieces: Buffer[] = []
    for await (const piece of request) pieces.push(piece)
    const body = Buffer.concat(pieces)
    if (request.url === '/audio/transcriptions') {
      await mayAnswer
      response.end(
        JSON.stringify({ text: understand(body.subarray(body.indexOf('RIFF'), body.lastIndexOf('\r\n--'))) }),
      )
    } else if (request.url === '/audio/speech') {
      read.push(JSON.parse(body.toString()).input)
      response.end(wavOf(new Float32Array(RATE / 4)))
    } else response.writeHead(404).end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { address, read, answer: () => answer(), close: () => void server.close() }
}
