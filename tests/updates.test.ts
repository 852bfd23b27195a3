/*
 * Puts a shell script in the place of the installed program, lets the application find a signed
 * release on a local HTTP server, and checks what then becomes of that script. The feed is one
 * mutable object shared by the server and the test, so a change through publish or cutAt shows in
 * the next answer. Each script adds a line to a file beside itself when it starts, and from this
 * the tests read which version ran and in which order. Whatever starts from the script is not a
 * child of the test, so it is found through the debugging address in its log.
 */
import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { type Release, signedText } from '#main/updates/release.ts'
import { virtualDisplay } from '../scripts/setup/display.mjs'
import { hostProgram } from './helpers/application.ts'
import { placeForTest, startForTest } from './helpers/forTest.ts'
import { pointer } from './helpers/hands.ts'
import { until } from './helpers/processes.ts'
import { windowOf } from './helpers/window.ts'

/**
 * One key pair serves the whole file: publish signs with the private half, and startCopy hands the
 * public half to the application.
 */
const { publicKey, privateKey } = generateKeyPairSync('ed25519')

/** A folder on the web with one release, whose program can be cut off on its way. */
async function startFeed() {
  const feed = {
    release: {} as Release,
    program: Buffer.alloc(0),
    /** So many bytes arrive at most, then the line is cut. */
    cutAt: Infinity,
    /** From which byte on the program was asked for, each time. */
    asked: [] as number[],
    publish(script: string, change: Partial<Release> = {}) {
      // Something to cut.
      feed.program = Buffer.from(`#!/bin/sh\n${script}\nexit\n${randomBytes(300_000).toString('hex')}`)
      const sha512 = createHash('sha512').update(feed.program).digest('hex')
      // `change` comes last and wins over the computed fields, so a test can publish a size or
      // digest that doesn't fit the program.
      const plain = { version: '2.0.0', notes: '', file: 'new', size: feed.program.length, sha512, ...change }
      // The signature is made after the change, so a false size or digest is still properly
      // signed, and only a later check can find it. Ed25519 does its own hashing, hence null for
      // the algorithm.
      const signature = sign(null, Buffer.from(signedText(plain)), privateKey).toString('base64')
      // `plain` is spread after the computed signature, so a signature given in `change` replaces
      // it.
      feed.release = { signature, ...plain }
    },
  }
  const server = createServer((request, response) => {
    if (request.url === '/latest.json') return void response.end(JSON.stringify(feed.release))
    // 'bytes=200000-' gives 200000; without the header nothing matches and the download starts at
    // 0.
    const from = Number(/\d+/.exec(request.headers.range ?? '') ?? 0)
    const { length } = feed.program
    feed.asked.push(from)
    if (from > 0) response.writeHead(206, { 'content-range': `bytes ${from}-${length - 1}/${length}` })
    // With cutAt at 200,000, a request from 0 gets the bytes 0 to 199,999. The inner maximum keeps
    // the end from lying before the start.
    const piece = feed.program.subarray(from, Math.max(from, Math.min(length, feed.cutAt)))
    // Decided only once the piece is written, so that the cut doesn't swallow it. A destroyed
    // connection looks like a failure to the client, while `end` would pass for a complete answer.
    response.write(piece, () => (from + piece.length < length ? response.destroy() : response.end()))
  })
  // Port 0 lets the system choose a free port, so the address can be read only after the server
  // listens.
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  onTestFinished(() => void server.close())
  return Object.assign(feed, { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/` })
}

/** What a release's one file does: it says that it runs, and starts the application. */
const starts = (version: string) =>
  `echo ${version} >>"$0.runs"\nexec '${process.execPath}' '${hostProgram}' >"$0.log" 2>&1`

/** The same when the person starts it at the same moment, and is faster: its own start finds the application running. */
const startsLate = (version: string) => `
  [ -e "$0.runs" ] || {
    echo late >>"$0.runs"
    setsid "$0" &
    while [ ! -L "$RIDAVUZ_USER_DATA/SingletonLock" ]; do sleep 0.05; done
    exec '${process.execPath}' '${hostProgram}'
  }
  ${starts(version)}`

/** The application as one file that a person has put into a folder of theirs. It soon finds the release by itself. */
async function startCopy(release: string, change?: Partial<Release>) {
  const display = await virtualDisplay()
  onTestFinished(display.end)
  const place = placeForTest()
  const feed = await startFeed()
  // Published before the application starts, because that looks for a release without being asked.
  feed.publish(release, change)
  const program = join(place.root, 'Ridavuz')
  writeFileSync(program, `#!/bin/sh\n${starts('old')}\n`, { mode: 0o755 })
  const application = await startForTest(place, {
    display: display.name,
    environment: {
      APPIMAGE: program,
      RIDAVUZ_UPDATE_URL: feed.address,
      RIDAVUZ_UPDATE_KEY: publicKey.export({ type: 'spki', format: 'der' }).toString('base64'),
    },
  })
  await windowOf(application.page).ready()
  return {
    application,
    feed,
    place,
    /** Which versions were started from the file since. */
    runs: () => (existsSync(`${program}.runs`) ? readFileSync(`${program}.runs`, 'utf8').split('\n').slice(0, -1) : []),
    // Compares with what was published last, byte for byte, so half a program doesn't count as
    // new.
    isNew: () => readFileSync(program).equals(feed.program),
    /** What lies beside the program on its behalf. */
    left: () => readdirSync(place.root).filter((name) => name.startsWith('.Ridavuz')),
    /** The first window of the application that has taken over. */
    async next() {
      // The started script sends the application's output to this log. Until the log and its line
      // with the address exist, the answer is empty and the wait goes on.
      const address = await until(
        'another start',
        () =>
          existsSync(`${program}.log`)
            ? /^Debugging: (http:\S+)$/m.exec(readFileSync(`${program}.log`, 'utf8'))?.[1]
            : null,
        60_000,
      )
      const browser = await chromium.connectOverCDP(address)
      const pages = () => browser.contexts()[0]!.pages()
      return until('its window', () => pages().find((page) => page.url().startsWith('https://ridavuz.invalid/')))
    },
  }
}

/** The row in the settings. */
async function updatesOn(page: Page) {
  await windowOf(page).go('#/settings/application?row=updates')
  const row = page.locator('[data-setting="updates"]')
  return {
    press: (name: string) => pointer.press(row.getByRole('button', { name })),
    says: (text: string) => row.getByText(text).first().waitFor(),
  }
}

test('what isn’t sound, doesn’t fit or doesn’t arrive is never installed, and the settings say why', async () => {
  // 128 zeros have the length of a SHA-512 digest in hex but don't belong to this program.
  const { application, feed, left, runs } = await startCopy(starts('2.0.0'), { sha512: '0'.repeat(128) })
  const updates = await updatesOn(application.page)
  const mismatch = 'The download didn’t match what was published'
  await updates.press('Download')
  await updates.says(mismatch)
  // The first case has a valid signature and a size that no disk here can hold; the second has 64
  // random bytes, which is the length of an Ed25519 signature.
  const others: [change: Partial<Release>, says: string][] = [
    [{ size: 1e15 }, 'There is no room left on the disk.'],
    [{ signature: randomBytes(64).toString('base64') }, mismatch],
  ]
  for (const [change, says] of others) {
    feed.publish(starts('2.0.0'), change)
    await updates.press('Try again')
    await updates.press('Download')
    await updates.says(says)
    expect(left()).toEqual([])
  }

  feed.publish(starts('2.0.0'))
  // Forgets the earlier downloads, so that the first entry belongs to the one that is cut below.
  feed.asked.length = 0
  feed.cutAt = 200_000
  await updates.press('Try again')
  await updates.press('Download')
  await updates.says('Couldn’t download the update.')
  feed.cutAt = Infinity
  await updates.press('Try again')
  await updates.press('Download')
  await updates.says('Ridavuz 2.0.0 is ready to install.')
  // The first request began at 0 and the last one further on, so the download was resumed and not
  // repeated. Being ready to install has started nothing yet.
  expect([feed.asked[0], feed.asked.at(-1)! > 0, runs()]).toEqual([0, true, []])
})

/** As a page does it when the person opens one and types. */
const runInTerminal = (page: Page, folder: string, command: string) =>
  page.evaluate(
    async ([folder, command]) => {
      const { terminal } = (globalThis as unknown as PageGlobals).ridavuz
      const opened = await terminal!.open({ cols: 80, rows: 24 }, null, folder!)
      // A carriage return is what the Enter key sends to a terminal.
      if (opened.kind === 'open') await terminal!.write(opened.id, `${command}\r`)
    },
    [folder, command],
  )

test('an update waits for a long run, asks about a server, and takes over, whoever starts it', async () => {
  // The first start of the new file writes 'late' and starts the file again in the background.
  // That second start finds the note, skips the block and writes '2.0.0', which explains the two
  // entries at the end.
  const { application, place, left, runs, isNew, next } = await startCopy(startsLate('2.0.0'))
  const engine = await application.engine()
  // The loop runs until the file 'done' exists, so the test decides when this work ends.
  await engine.say(await engine.begin(place.folder), 'run while [ ! -e done ]; do sleep 0.1; done')
  // Outlasts the test, so it stands for a server that doesn't end by itself.
  await runInTerminal(application.page, place.folder, 'sleep 600')
  const updates = await updatesOn(application.page)
  await updates.press('Download')
  await updates.press('Restart to update')
  await updates.says('Ridavuz will update after the current work finishes.')
  expect(runs()).toEqual([])
  writeFileSync(join(place.folder, 'done'), '')
  await updates.says('Ridavuz will update when this ends: sleep')
  await updates.press('Stop and quit')
  expect(await application.exit).toBe(0)
  await windowOf(await next()).ready()
  await until('the old version is gone', () => left().length === 0)
  expect([runs(), isNew()]).toEqual([['late', '2.0.0'], true])
})

test('a version that ends at once makes room for the old one, which says so', async () => {
  const { application, left, runs, next } = await startCopy('echo 2.0.0 >>"$0.runs"')
  const before = await updatesOn(application.page)
  await before.press('Download')
  await before.press('Restart to update')
  expect(await application.exit).toBe(0)
  // The new script writes no log, so an address found here comes from the old program started
  // again.
  const page = await next()
  await windowOf(page).ready()
  const after = await updatesOn(page)
  await after.says('Couldn’t install the update. Ridavuz keeps running as it is.')
  expect([runs(), left()]).toEqual([['2.0.0', 'old'], []])
})
