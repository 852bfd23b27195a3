/*
 * Tests foreign pages end to end: a small local server plays the web, a real shell shows its pages
 * in a view, and a page of the application paints the pictures it gets on a canvas and sends
 * pointer and key input back. Checks read either that canvas and its counters, through `page`, or
 * the foreign document itself, through `inView`. One window and one view serve nearly the whole
 * run, so the order of the tests matters: one that leads the view elsewhere mostly loads `/` again
 * and waits for `First`, where the next begins. The last test closes the view for good.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ShellWindow, WebRefusal, WebView } from '#desktop/shell.ts'
import { startTestShell, type TestShell } from './testShell.ts'

/** What a page of the application does with a foreign one. */
const onlooker = `<!doctype html><canvas></canvas><script>
  const seen = window.seen = { pictures: 0, width: 0, height: 0, empty: 0, cursor: '' }
  const drawing = document.querySelector('canvas').getContext('2d', { willReadFrequently: true })
  window.look = () => { window.stream = ridavuzView.open(async (sight) => {
    if (sight.kind === 'empty') seen.empty++
    if (sight.kind === 'cursor') seen.cursor = sight.cursor
    if (sight.kind !== 'picture') return
    const picture = await createImageBitmap(new Blob([sight.data]))
    Object.assign(drawing.canvas, { width: sight.width, height: sight.height })
    drawing.drawImage(picture, 0, 0)
    Object.assign(seen, { pictures: seen.pictures + 1, width: sight.width, height: sight.height })
  }) }
  window.colour = () => [...drawing.getImageData(5, 5, 1, 1).data].slice(0, 3).join()
  const held = { ctrlKey: false, shiftKey: false, altKey: false, metaKey: false }
  window.press = (x, y) => { for (const type of ['down', 'up'])
    stream.send({ kind: 'pointer', type, x: x / seen.width, y: y / seen.height, button: 0, buttons: 1, clicks: 1, ...held }) }
  window.drag = (y, from, to) => { for (const [type, x] of [['down', from], ['move', from + 15], ['move', to], ['up', to]])
    stream.send({ kind: 'pointer', type, x: x / seen.width, y: y / seen.height, button: 0, buttons: 1, clicks: 1, ...held }) }
  window.write = (key, code, keyCode, more = {}) => { for (const type of ['down', 'up'])
    stream.send({ kind: 'key', type, key, code, keyCode, location: 0, repeat: false, ...held, ...more }) }
</script>`

/**
 * The server's pages by path. Elements stand at fixed places because the tests press at
 * coordinates: `press(60, 30)` meets the field that spans 20 to 120 across and 20 to 40 down.
 * Moving an element means changing the presses too. Many pages report through their title, which a
 * test can read without running code in them.
 */
const site: Record<string, string> = {
  '/': `<title>First</title><style>body { margin: 0; background: #102030 } * { position: absolute; margin: 0 }</style>
    <input id="name" style="left: 20px; top: 20px; width: 100px; height: 20px">
    <div id="part" style="left: 20px; top: 60px"><template shadowrootmode="open">
      <select style="width: 100px; height: 20px"><option>one<option>two</select></template></div>
    <button id="turn" style="left: 200px; top: 20px; width: 80px; height: 20px"
      onclick="document.body.style.background = '#c00000'">Turn</button>
    <button id="copy" style="left: 300px; top: 20px; width: 80px; height: 20px"
      onclick="getSelection().selectAllChildren(this); document.execCommand('copy')">Code</button>
    <a href="/second" target="_blank" style="left: 200px; top: 60px">Other</a>
    <a href="mailto:ada@example.com" id="mail" style="left: 200px; top: 140px">Mail</a>
    <a href="/file" id="file" style="left: 200px; top: 100px">File</a>`,
  '/asks': `<title>Asks</title><script>
    const { getDisplayMedia } = navigator.mediaDevices
    const ask = () => getDisplayMedia.call(navigator.mediaDevices).catch(({ name }) => (document.title = name))
    onload = () => document.body.append(Object.assign(document.createElement('iframe'), {
      src: location.href.replace('127.0.0.1', 'localhost').replace('asks', 'frame') }))
    </script><body onclick="ask()">`,
  '/moves': `<title>Moves</title><style>* { position: absolute; margin: 0 }</style><p style="left: 20px; top: 20px">Words</p>
    <b draggable="true" style="left: 20px; top: 60px" ondragstart="event.dataTransfer.setData('text/plain', 'Card')">Card</b>
    <div style="left: 200px; top: 60px; width: 80px; height: 80px" ondragover="event.preventDefault()"
      ondrop="document.title = event.dataTransfer.getData('text/plain')">Place</div>
    <button style="left: 20px; top: 100px; width: 80px" onclick="document.body.requestFullscreen()">Fill</button>`,
  '/gives': `<title>Gives</title><body style="margin: 0"><script>
    onmessage = ({ data }) => (document.title = data)
    document.body.append(Object.assign(document.createElement('iframe'), {
      src: location.href.replace('127.0.0.1', 'localhost').replace('gives', 'field') }))
    </script>`,
  '/field': '<input type="file" onchange="parent.postMessage(this.files[0].name, `*`)">',
  '/frame': '<script>navigator.geolocation.getCurrentPosition(() => {})</script>',
  '/sounds': `<title>Sounds</title><body onclick="
    const context = new AudioContext()
    const tone = new OscillatorNode(context)
    tone.connect(context.destination)
    tone.start()
    context.onstatechange = () => (document.title = context.state)">`,
  '/again': '<title>Again</title><script>setTimeout(() => { for (;;) alert("Again") }, 100)</script>',
  '/hangs': '<title>Hangs</title><script>console.log("Begun"); setTimeout(() => { for (;;); })</script>',
  '/fields': `<title>Fields</title><style>* { position: absolute; margin: 0 }</style>
    <input id="fruit" list="all" style="left: 20px; top: 20px; width: 100px; height: 20px">
    <datalist id="all"><option>Apple<option>Pear<option>Plum</datalist>
    <input type="color" value="#ff0000" style="left: 200px; top: 20px" oninput="document.title = this.value">`,
  '/second': '<title>Second</title><script>document.title += document.cookie || "none"</script>',
}

let all: TestShell
let server: Server
let address: string
let window: ShellWindow
let view: WebView
/**
 * `rules` adds to both lists for every view that is opened with it, and they last for the whole
 * run. A test that counts on an index or an exact list depends on what earlier tests have left
 * there.
 */
const opened: WebView[] = []
const refused: string[] = []

/**
 * Tries again until `what` gives something truthy and hands that value back. A falsy result
 * becomes a rejection because `waitFor` only repeats after a failure; without that, a plain
 * `false` would count as success at once.
 */
const until = (what: () => unknown, ms = 15_000) =>
  vi.waitFor(async () => (await what()) || Promise.reject(new Error(`Never came: ${what}`)), ms)
/**
 * Both wrap `source` in an arrow function that returns it, so it has to be an expression; a
 * statement needs `void` or a promise around it. `page` runs in the application's page and
 * `inView` in the foreign one.
 */
const page = (source: string) => window.page.call(`() => (${source})`)
const inView = (source: string) => view.call(`() => (${source})`, [], 15_000)

const rules = {
  // Refuses by address, and also whatever would send a form again, wherever it goes. Only refusals
  // are noted, so an empty `refused` means that everything asked about so far was let through.
  mayLoad(_: WebView, { url, resends }: { url: string; resends?: boolean }) {
    if (!/forbidden|mailto/.test(url) && !resends) return true
    refused.push(url)
    return false
  },
  // True lets the new page live. The list is the only way for a test to get hold of it, and so to
  // close it.
  opened(next: WebView) {
    opened.push(next)
    return true
  },
}

beforeAll(async () => {
  server = createServer((request, response) => {
    const path = request.url!
    // Hanging up without a single byte is what the browser names `ERR_EMPTY_RESPONSE`.
    if (path === '/none') return void request.socket.destroy()
    if (path === '/favicon.ico') return void response.writeHead(404).end()
    if (path === '/away') return void response.writeHead(302, { location: '/forbidden' }).end()
    if (path === '/file') response.setHeader('content-disposition', 'attachment; filename="report.txt"')
    else response.setHeader('content-type', 'text/html')
    // Only `/` sets the cookie, while `/second` writes the cookies it sees into its title. So
    // `Secondperson=ada` proves that the partition had been to `/` before, and `Secondnone` would
    // mean that it had not.
    if (path === '/') response.setHeader('set-cookie', 'person=ada; Max-Age=9999')
    // `/file` is not among the pages, so its content is the fallback `text`, which the download
    // test expects to find on the disk.
    response.end(site[path] ?? 'text')
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system pick a free one, which is known only once the server listens. Reading
  // the address earlier would give null.
  await new Promise((done) => server.once('listening', done))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  all = await startTestShell({ '/': onlooker })
  await all.shell.app.start()
  window = await all.open()
  view = (await all.shell.views.open({ partition: 'one', size: { width: 400, height: 300 }, rules })) as WebView
  view.load(`${address}/`)
  await until(() => view.title === 'First')
  all.shell.views.show(window, view)
  // `look` opens the stream that `press`, `drag` and `write` send through, and they divide by the
  // size of the last picture. Hence no test may begin before the first picture is there: with a
  // width of 0 the places would be no numbers.
  await page('look()')
  await until(() => page('seen.pictures'))
})

afterAll(async () => {
  await all.end()
  server.close()
})

test('A page has pictures of a foreign one, of its size, and none while that rests', async () => {
  // The pixel at 5, 5 lies outside every element, so it shows the background: `#102030` is 16, 32,
  // 48.
  expect(await page('[seen.width, seen.height, colour()].join()')).toBe('400,300,16,32,48')
  const before = await page('seen.pictures')
  await new Promise((done) => setTimeout(done, 700))
  expect(await page('seen.pictures')).toBe(before)
})

test('It is used in its picture: keys, choices and the clipboard', async () => {
  // The press puts the cursor in the field. It travels as a share of the picture, 60 / 400 and 30
  // / 300, that is 0.15 and 0.1. The `H` then comes as a key and the rest as ready text, since no
  // single key stands for an emoji.
  await page('press(60, 30)')
  await page('write("H", "KeyH", 72, { shiftKey: true })')
  await page('stream.send({ kind: "text", text: "i 😀" })')
  await until(async () => (await inView('document.querySelector("#name").value')) === 'Hi 😀')
  await page('write("a", "KeyA", 65, { ctrlKey: true })')
  await page('write("c", "KeyC", 67, { ctrlKey: true })')
  await until(async () => (await all.shell.clipboard.readText()) === 'Hi 😀')
  // The button selects its own label and copies it by script, so `Code` on the clipboard shows
  // that the page's own copying arrives there as well as the keys' does.
  await page('press(340, 30)')
  await until(async () => (await all.shell.clipboard.readText()) === 'Code')
  await page('press(60, 30)')
  // With everything selected, the paste replaces `Hi 😀` instead of being added to it.
  await page('write("a", "KeyA", 65, { ctrlKey: true })')
  await all.shell.clipboard.writeText('pasted')
  await page('write("v", "KeyV", 86, { ctrlKey: true })')
  await until(async () => (await inView('document.querySelector("#name").value')) === 'pasted')
  // Some pages take it themselves.
  await inView(`void addEventListener('paste', (event) => {
    event.preventDefault()
    document.querySelector('#name').value = event.clipboardData.getData('text/plain') + ' by hand'
  }, { once: true })`)
  // This time the listener prevents the usual insertion and sets the whole value itself. Were the
  // text inserted as well, the field would not read exactly `pasted by hand`. The listener goes
  // after one use, so later pastes are ordinary again.
  await page('write("v", "KeyV", 86, { ctrlKey: true })')
  await until(async () => (await inView('document.querySelector("#name").value')) === 'pasted by hand')
  expect(await all.shell.clipboard.readText()).toBe('pasted')

  // The list sits in a shadow root, which a plain `querySelector` on the document does not enter;
  // the way leads through its host, `#part`.
  const list = 'document.querySelector("#part").shadowRoot.querySelector("select")'
  await page('press(60, 70)')
  await until(() => inView(`${list}.matches(":open")`))
  // It is drawn in the page.
  expect(await inView(`getComputedStyle(${list}).appearance`)).toBe('base-select')
  await page('write("ArrowDown", "ArrowDown", 40)')
  await page('write("Enter", "Enter", 13)')
  await until(async () => (await inView(`${list}.value`)) === 'two')

  // The button turns the background to `#c00000`, which is 192, 0, 0 in the picture. This closes
  // the circle: input goes in, and its effect comes out as a new picture.
  await page('press(240, 30)')
  await until(async () => (await page('colour()')) === '192,0,0')
})

test('What a field suggests is chosen in the page, and a colour by whoever shows it', async () => {
  // The field starts as `#ff0000`, so the answer is `#00ff00`, which the page writes into its
  // title. Any other starting colour would be handed back unchanged and the wait for the title
  // would fail.
  const off = view.onColourChooser(({ colour, choose }) => choose(colour === '#ff0000' ? '#00ff00' : colour))
  view.load(`${address}/fields`)
  // Its title is there before its fields are.
  await until(async () => view.title === 'Fields' && (await inView('document.readyState === "complete"')))
  const fruit = () => inView('document.querySelector("#fruit").value')
  await page('press(60, 30)')
  await page('stream.send({ kind: "text", text: "p" })')
  // Two steps down must end on `Pear`, the second option. So `Apple` has to be offered for a typed
  // `p` too, though it only contains the letter.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter'])
    await page(`write("${key}", "${key}", ${key === 'Enter' ? 13 : 40})`)
  await until(async () => (await fruit()) === 'Pear')
  // By hand too: the third of three rows.
  await page('write("Backspace", "Backspace", 8)')
  // One press came before the loop and three come from it, which makes four for the four letters
  // of `Pear`. Only an empty field offers all three rows again.
  for (const _ of 'Pea') await page('write("Backspace", "Backspace", 8)')
  await until(async () => (await fruit()) === '')
  await page('press(60, 30)')
  // The field ends at 40, so 95 is 55 points below it, within the list that hangs there.
  await page('press(40, 95)')
  await until(async () => (await fruit()) === 'Plum')
  await page('press(220, 30)')
  await until(() => view.title === '#00ff00')
  off()
  view.load(`${address}/`)
  await until(() => view.title === 'First')
})

test('The last of many quick changes is in its picture', async () => {
  // Each round changes the colour once per frame and counts down to its target: for 10 the reds
  // are 14, 13, 12, 11, 10. The page then stands still, so if the final picture were dropped,
  // nothing later would make up for it and the canvas would stay at 11. Rounds lie ten apart, so
  // no colour of one can pass for the result of another.
  for (const last of [10, 20, 30, 40, 50]) {
    await inView(`new Promise((done) => {
      let left = 5
      const step = () => {
        document.body.style.background = 'rgb(' + (${last} + --left) + ' 0 0)'
        if (left > 0) requestAnimationFrame(step)
        else done()
      }
      step()
    })`)
    await until(async () => (await page('colour()')) === `${last},0,0`)
  }
})

test('The pointer marks text and drags things, and Escape leaves a page that fills its window', async () => {
  view.load(`${address}/moves`)
  await until(() => view.title === 'Moves')
  // `drag` takes the height first, then where it begins and ends across. It moves 15 points before
  // it goes the whole way, here 20, 35, 150, so that the page sees a movement under way and not
  // just a jump.
  await page('drag(30, 20, 150)')
  await until(async () => (await inView('getSelection().toString()')) === 'Words')
  // From the card at 30 to 240, inside the box that spans 200 to 280. The box allows the drop and
  // puts the dragged text into the title, so `Card` there means that the data came along.
  await page('drag(70, 30, 240)')
  await until(() => view.title === 'Card')
  await page('press(60, 110)')
  await until(() => inView('!!document.fullscreenElement'))
  await page('write("Escape", "Escape", 27)')
  await until(() => inView('!document.fullscreenElement'))
})

test('A frame of another site gets the file that the person chooses', async () => {
  // The chosen file is this very test file, and its name is what comes back below; renaming it
  // means changing that text as well.
  const off = view.onFileChooser(({ choose }) => choose([import.meta.filename]))
  view.load(`${address}/gives`)
  // The press is repeated in each try, because the title gives no sign of when the field in the
  // frame is ready to be pressed. The frame reports the name to its parent, which sets the title
  // that the view shows.
  await until(async () => {
    await page('press(50, 20)')
    return view.title === 'views.test.ts'
  })
  off()
  view.load(`${address}/`)
  await until(() => view.title === 'First')
})

test('Out of sight it rests and is silent, and is there again when it is needed', async () => {
  await inView('void document.body.append(new Audio())')
  // Whoever looked had their keys in it.
  await page('stream.send({ kind: "focus", focused: true })')
  await until(() => inView('document.hasFocus()'))
  all.shell.views.show(window, null)
  await until(() => page('seen.empty'))
  // A page turns hidden when its window is minimised, and `createAwake` puts that off for 2,000 ms
  // after the last hold is dropped, so it has to be waited for.
  await until(async () => (await inView('document.visibilityState')) === 'hidden')
  expect(await inView('document.querySelector("audio").muted')).toBe(true)
  // A picture can be had of a page that nobody is looking at. The size in bytes only shows that
  // there is an image at all.
  const { length } = await view.picture({ format: 'png', maxWidth: 200 })
  expect(length).toBeGreaterThan(100)
  const before = await page('seen.pictures')
  all.shell.views.show(window, view)
  await until(async () => (await page('seen.pictures')) !== before)
  expect(await inView('document.visibilityState')).toBe('visible')
  await until(async () => !(await inView('document.querySelector("audio").muted')))
})

test('Sound that a page makes itself rests out of sight too', async () => {
  view.load(`${address}/sounds`)
  await until(() => view.title === 'Sounds')
  // Browsers hold back sound until a page has been used, and the page makes its context only on a
  // click. From then on its title follows the state of that context.
  await inView('document.body.click()')
  await until(() => view.title === 'running')
  all.shell.views.show(window, null)
  await until(() => view.title === 'suspended')
  all.shell.views.show(window, view)
  await until(() => view.title === 'running')
  view.load(`${address}/`)
  await until(() => view.title === 'First')
})

test('It goes back and forth', async () => {
  view.load(`${address}/second`)
  await until(() => view.canGoBack && view.title === 'Secondperson=ada')
  view.go(-1)
  await until(() => view.canGoForward && view.title === 'First')
})

test('Where it may not go it stays, by a redirect too', async () => {
  view.load(`${address}/away`)
  await until(() => refused.length)
  // The server's own address `/away` was allowed; the refusal is for where it leads. The exact
  // list also requires that no test before this one has been refused anything.
  expect(refused).toEqual([`${address}/forbidden`])
  await until(() => !view.loading)
  expect([view.url, view.title]).toEqual([`${address}/`, 'First'])
  // Nor does it start other programs.
  const lines: string[] = []
  const off = view.onConsole(({ text }) => void lines.push(text))
  await inView('document.querySelector("#mail").click()')
  await until(() => refused[1] === 'mailto:ada@example.com')
  // Something that must not happen cannot be waited for, so the page gets 300 ms in which a
  // complaint would have reached the console.
  await inView('new Promise((done) => setTimeout(done, 300))')
  off()
  expect(lines).toEqual([])
})

test('A form’s result that is asked for anew would send the form again, and says so', async () => {
  // Emptied in place, because `rules` keeps adding to this same array.
  refused.length = 0
  // The timer lets the call answer first; submitting at once could take the page away before it
  // had.
  await inView(`void setTimeout(() => {
    const form = Object.assign(document.createElement('form'), { method: 'post', action: '/second' })
    document.body.append(form)
    form.submit()
  })`)
  await until(() => view.title.startsWith('Second'))
  expect(refused).toEqual([])
  view.reload()
  // The address alone would pass `mayLoad`, as it did when the form was first sent. It is refused
  // now only because `resends` is set.
  await until(() => refused[0] === `${address}/second`)
  view.load(`${address}/`)
  await until(() => view.title === 'First')
})

test('A page that it opens belongs to it; both share cookies, and other partitions have their own', async () => {
  await page('press(215, 70)')
  await until(() => opened[0]?.title === 'Secondperson=ada')
  const other = (await all.shell.views.open({ partition: 'two', size: { width: 100, height: 100 }, rules })) as WebView
  await other.call('() => 1', [], 15_000)
  other.load(`${address}/second`)
  await until(() => other.title)
  expect(await other.call('() => navigator.userAgent.includes("Headless")', [], 15_000)).toBe(false)
  // Sorted, so that the check does not depend on the order in which partitions are listed.
  expect((await all.shell.views.partitions()).sort()).toEqual(['one', 'two'])
  other.close()
  opened[0]!.close()
})

test('What it wants of the computer is refused at once, and told, for frames of other sites too', async () => {
  const refusals: WebRefusal[] = []
  const off = view.onRefused((refusal) => void refusals.push(refusal))
  view.load(`${address}/asks`)
  // The frame asks for the location without being touched. Waiting for that before the click fixes
  // the order of the list compared below.
  await until(() => refusals.length)
  await inView('document.body.click()')
  await until(() => view.title === 'NotAllowedError')
  // A script element makes `print` run as the page's own code, as it would on a real site.
  await inView('document.body.append(Object.assign(document.createElement("script"), { text: "print()" }))')
  await until(() => refusals.length === 3)
  off()
  expect(refusals).toEqual([
    { permission: 'location', url: `${address.replace('127.0.0.1', 'localhost')}/frame` },
    { permission: 'screen', url: `${address}/asks` },
    { permission: 'printer', url: `${address}/asks` },
  ])
  view.load(`${address}/`)
  await until(() => view.title === 'First')
})

test('A download goes where the host says, whole', async () => {
  const path = join(all.folder, 'report.txt')
  // The listener is there before the click. Within it, `onEnded` comes before `saveTo`, so that
  // even a download that is over at once is heard to end.
  const outcome = new Promise((done) => {
    view.onDownload((download) => {
      expect(download.name).toBe('report.txt')
      download.onEnded(done)
      download.saveTo(path)
    })
  })
  await inView('document.querySelector("#file").click()')
  expect(await outcome).toBe('done')
  expect(readFileSync(path, 'utf8')).toBe('text')
})

test('A page that never answers is stopped, and one that asks waits for its answer', async () => {
  await expect(view.call('() => { for (;;) {} }', [], 300)).rejects.toThrow('no answer in time')
  // Answered by the same page, without loading it again: the endless loop really was stopped and
  // did not merely lose its caller.
  expect(await inView('1 + 1')).toBe(2)
  let asked = 0
  view.onDialog(({ kind, message, text, answer }) => {
    asked++
    answer(true, `${kind} ${message} ${text}`)
  })
  expect(await view.call('() => prompt("Name?", "Ada")', [], 15_000)).toBe('prompt Name? Ada')
  // No answer ends this one.
  view.load(`${address}/again`)
  // The prompt above was the first, so more than one means that an alert of the endless row has
  // been answered too. The call that follows has to find its turn between them, hence the long
  // patience.
  await until(() => asked > 1)
  expect(await view.call('() => 1 + 1', [], 60_000)).toBe(2)
  view.load(`${address}/`)
  await until(() => view.title === 'First')
})

test('A page whose script never ends can be loaded again, and left', async () => {
  const lines: string[] = []
  const off = view.onConsole(({ text }) => void lines.push(text))
  view.load(`${address}/hangs`)
  await until(() => lines.length === 1)
  view.reload()
  // The page logs `Begun` before it gets stuck, so a second line proves that it was loaded anew
  // although its script never gave way.
  await until(() => lines.length === 2)
  view.load(`${address}/`)
  await until(() => view.title === 'First')
  off()
  // That there is no icon is no fault of the page.
  expect(lines).toEqual(['Begun', 'Begun'])
})

test('The browser’s own tools inspect it from a window of theirs, and let it go on when they close', async () => {
  await view.developerTools.show(window)
  view.developerTools.close()
  // Called again before the first window has gone.
  await view.developerTools.show(window)
  const stop =
    '() => { const code = document.createElement("script"); code.text = "debugger"; document.body.append(code) }'
  // The page's own code stops there only while somebody inspects it. Then nobody waits for its answer.
  const held = 'The page stands still at a breakpoint.'
  // Gives the error's message, or undefined when the code ran through. As long as the tools are
  // not yet attached, `debugger` does nothing, so it is tried until the message is the one for a
  // page that stands still.
  const tryToStop = () => view.call(stop, [], 30_000).catch(({ message }) => message)
  // They take their time to load.
  await until(async () => (await tryToStop()) === held, 45_000)
  expect(view.developerTools.holding).toBe(true)
  await expect(view.type('x')).rejects.toThrow(held)
  // It can be left there.
  view.load(`${address}/second`)
  await until(() => view.title.startsWith('Second') && !view.developerTools.holding)
  await until(async () => (await tryToStop()) === held, 45_000)
  // The window of the tools does not count among the shell's own.
  expect(all.shell.windows.all()).toEqual([window])
  view.developerTools.close()
  // The page was stopped again just before, so an answer here shows that closing the tools set it
  // going.
  expect(await inView('1 + 1')).toBe(2)
  expect([view.developerTools.open, view.developerTools.holding]).toEqual([false, false])
})

test('What fails is named, and the stored goes when it is cleared', async () => {
  // The same failure by both ways, loaded by the host and by the page's own script. Each round
  // listens before it goes; the listener of the first stays, but its promise is settled and a
  // second call changes nothing.
  for (const go of [() => view.load(`${address}/none`), () => inView(`void (location.href = '${address}/none')`)]) {
    const failure = new Promise((done) => void view.onFailed(done))
    go()
    expect(await failure).toMatchObject({ url: `${address}/none`, name: 'ERR_EMPTY_RESPONSE' })
  }
  view.load(`${address}/second`)
  await until(() => view.title === 'Secondperson=ada')
  await all.shell.views.clear('one')
  // Read in the page that was open all along, so the cookie went without a new load.
  expect(await inView('document.cookie')).toBe('')
})

test('Its pictures are as sharp as the screen, those for others as wide as they were asked for', async () => {
  // A browser reads the sharpness once, when it starts, so the ratio is changed first and a new
  // partition is opened. At 2 its 400 by 300 points make pictures of 800 by 600.
  await page('void Object.defineProperty(window, "devicePixelRatio", { value: 2 })')
  const sharp = (await all.shell.views.open({
    partition: 'sharp',
    size: { width: 400, height: 300 },
    rules,
  })) as WebView
  sharp.load(`${address}/`)
  all.shell.views.show(window, sharp)
  await until(() => page('seen.width === 800 && seen.height === 600'))
  const picture = Buffer.from(await sharp.picture({ format: 'png', maxWidth: 200 }))
  // A PNG holds its width at byte 16 and its height at byte 20, both big-endian. Scaled to 200
  // wide, 400 by 300 becomes 200 by 150.
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([200, 150])
  all.shell.views.show(window, view)
  sharp.close()
})

// Has to stay last, since it closes the view that the others share. The page opened from it was
// closed earlier, which makes this one the last of its partition.
test('With its last page its browser ends', async () => {
  const before = await page('seen.empty')
  view.close()
  await until(async () => (await page('seen.empty')) !== before)
  await until(() => !existsSync(join(all.folder, 'Partitions', 'one', 'SingletonLock')))
})
