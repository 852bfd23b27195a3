/*
 * Makes a picture, a film and a sound, puts them into the folder, and has the model's reply show
 * them along with an image that a tool returned. The picture and the film are drawn in the
 * application's own page and come back as base64, since bytes can't be handed over as they are. A
 * fourth file has the name of a film and the content of a sound, to see what is said of one that
 * can't play. The files have to be written before the message that names them is sent.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { pictureFile, placeForTest, startForTest } from './helpers/forTest.ts'
import { windowOf } from './helpers/window.ts'
import { startModelService } from './modelService/service.ts'
import { nameInSettings } from './modelService/settings.ts'

/** A second of silence. */
function sound() {
  // The header takes 44 bytes, which leaves 8000 for the sound. 128 is the middle of unsigned
  // eight-bit samples, and so is silence; zeros would not be.
  const bytes = Buffer.alloc(8044, 128)
  bytes.write(
    'RIFF\x64\x1f\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x40\x1f\0\0\x40\x1f\0\0\x01\0\x08\0data\x40\x1f\0\0',
    'latin1',
  )
  return bytes
}

test('a picture, a sound and a film of the folder show and play, and so does what a tool returned', async () => {
  const place = placeForTest()
  const service = await startModelService({ models: ['stand-in'] })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  const application = await startForTest(place)
  const window = windowOf(application.page)
  const { page, transcript, button } = window
  await window.trust()

  const made = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 200 })
    const pen = canvas.getContext('2d')!
    const draw = (at: number) => {
      pen.fillStyle = `hsl(${at * 36} 60% 50%)`
      pen.fillRect(0, 0, 320, 200)
    }
    draw(0)
    const picture = canvas.toDataURL()
    const recorder = new MediaRecorder(canvas.captureStream(20), { mimeType: 'video/webm' })
    // Started without an interval, the recorder hands over its data when it is stopped. The
    // listener is there before that, or the film would be missed.
    const film = new Promise<Blob>((done) => recorder.addEventListener('dataavailable', ({ data }) => done(data)))
    recorder.start()
    // Ten colours, 50 ms apart, make a film of about half a second. Without the pauses there would
    // be hardly anything to record.
    for (let at = 0; at < 10; at++) {
      draw(at)
      await new Promise((next) => setTimeout(next, 50))
    }
    recorder.stop()
    const bytes = new Uint8Array(await (await film).arrayBuffer())
    return { picture: picture.split(',')[1]!, film: btoa(String.fromCharCode(...bytes)) }
  })
  writeFileSync(join(place.folder, 'shot.png'), made.picture, 'base64')
  writeFileSync(join(place.folder, 'film.webm'), made.film, 'base64')
  writeFileSync(join(place.folder, 'bell.wav'), sound())
  writeFileSync(join(place.folder, 'false.mp4'), sound())

  const names = ['shot.png', 'film.webm', 'bell.wav', 'false.mp4']
  // The line breaks are written as a backslash and an n, so that the whole reply stays on one line
  // of the play.
  const reply = names.map((name) => `![](${name})`).join('\\n\\n')
  await window.send(`play\ncall read_file {"path":"shot.png"}\nthen\nsay ${reply}`)
  await window.answered()
  await button(/^Worked for /).click()
  await button('Preview Tool image').getByRole('img').waitFor()
  for (const name of names) await button(`Preview current file: ${name}`).click()
  await button('Preview shot.png').getByRole('img').waitFor()
  await transcript.getByText('false.mp4 · This format can’t play here.').waitFor()
  for (const kind of ['video', 'audio']) {
    const player = transcript.locator(kind)
    await player.evaluate((element) => (element as HTMLMediaElement).play())
    // A time above zero shows that it really plays, which a player on the page alone wouldn't.
    await expect.poll(() => player.evaluate((element) => (element as HTMLMediaElement).currentTime)).toBeGreaterThan(0)
  }
  await page.screenshot({ path: pictureFile('media') })
  expect(await application.quit()).toBe(0)
})
