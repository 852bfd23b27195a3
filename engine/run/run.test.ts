/*
 * Starts real shells, Node processes and servers through `createRun` and checks from outside what
 * they could read, write and reach, and whether they are gone afterwards. Before each test a new
 * `root` is made that serves as the home folder, with the work folder inside it, so `../outside`
 * is a real place beyond the folder a command works in. `runner` builds the object under test on
 * these two, so it can only be called once `beforeEach` has run. What became of processes is read
 * from the system's own process list, not from what the run reports.
 */
import { execFileSync, spawn } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import { createServer as listen } from 'node:net'
import { release } from 'node:os'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { cleanEnvironment, takeKeys } from './environment.ts'
import { createOutput, outputText } from './output.ts'
import { findProgram } from './programs.ts'
import { createRun } from './run.ts'

/**
 * Made up of word characters and hyphens and longer than twenty of them, so the word search in the
 * last sandbox test would pick it up if it leaked.
 */
const token = 'kE4x_Qm2Vw9-aBcDeFgHiJkLmNoPqRsTuVwXyZ01234'

let root: string
let folder: string

beforeEach(() => {
  // Not in /tmp, of which every sandbox has one of its own.
  root = realpathSync(mkdtempSync(join('/var/tmp', 'ridavuz-run-')))
  folder = join(root, 'work')
  mkdirSync(folder)
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

/**
 * `more` replaces whole fields and merges nothing: a test that passes its own `environment` has to
 * name PATH and HOME again.
 */
const runner = (more: Partial<Parameters<typeof createRun>[0]> = {}) =>
  createRun({ environment: { PATH: process.env.PATH, HOME: root }, keys: [], hidden: [], ...more })

describe('the environment of a child', () => {
  it('has no key, under whatever name, and nothing that steers this application', () => {
    const own: NodeJS.ProcessEnv = {
      RIDAVUZ_RUNTIME_TOKEN: token,
      RIDAVUZ_MCP_TOKEN_0A1B2C3D4E5F: 'connector-token',
      RIDAVUZ_HOME: '/home/me/.ridavuz',
      NODE_OPTIONS: '--inspect',
      npm_lifecycle_event: 'start',
      MY_COPY: `Bearer ${token}`,
      EDITOR: 'vi',
      PATH: '.:/usr/bin::bin:/bin',
    }
    // Has to come before `cleanEnvironment`: it takes the keys out of `own` itself, and their
    // values are then needed to recognise copies.
    const keys = takeKeys(own)
    expect(keys).toEqual({ RIDAVUZ_RUNTIME_TOKEN: token, RIDAVUZ_MCP_TOKEN_0A1B2C3D4E5F: 'connector-token' })
    expect(own).not.toHaveProperty('RIDAVUZ_RUNTIME_TOKEN')
    // MY_COPY goes because its value contains a key, though its name gives no hint. Of the PATH,
    // `.`, the empty entry and `bin` are dropped for not being absolute. TERM, COLORTERM and LANG
    // are added, as `own` has none of them.
    expect(cleanEnvironment(own, Object.values(keys))).toEqual({
      EDITOR: 'vi',
      PATH: '/usr/bin:/bin',
      TERM: 'xterm-256color',
      COLORTERM: 'truecolor',
      LANG: 'en_US.UTF-8',
    })
  })
})

it('finds programs in absolute folders only', async () => {
  const file = join(folder, 'git')
  writeFileSync(file, '#!/bin/sh\n')
  chmodSync(file, 0o755)
  // The working folder belongs to the whole process, so it is put back even when an expectation
  // fails.
  const back = process.cwd()
  process.chdir(folder)
  try {
    // An empty entry in a PATH traditionally means the current folder, which right now holds an
    // executable `git`. It has to be passed over just like the dot.
    expect(await findProgram('git', '.::')).toBe(null)
    expect(await findProgram('git', `.:${folder}`)).toBe(file)
  } finally {
    process.chdir(back)
  }
})

describe('a command', () => {
  it('may know what nobody is to see, and writes a mark in its place, also in pieces', async () => {
    // Two lines, because a single line of it must be hidden too: `swordfish` alone becomes a mark,
    // even though it arrives as `sword` and, a moment later, `fish`.
    const secret = 'swordfish\nunder the pier'
    const own = { PATH: process.env.PATH, HOME: root, MASTER: secret, RIDAVUZ_HIDDEN_VARIABLES: 'MASTER' }
    const { command } = runner({ environment: own })
    // The last piece ends in `s`, which could be the start of the secret. Nothing follows it, so
    // it has to come out unchanged once the command ends.
    const line = 'echo "<$MASTER>"; printf sword; sleep 0.1; echo fish; printf "ä s"'
    const { text } = await command(line, { folder })
    expect(text).toBe('<[redacted]>\n[redacted]\nä s')
  })

  it('runs in the folder and answers what it wrote, in order, and how it ended', async () => {
    // The middle line goes to the error stream and in colour. The answer has both streams in the
    // order of writing, without the colour codes.
    const ended = await runner().command('pwd; printf "\\033[31mred\\033[0m\\n" >&2; echo last; exit 3', { folder })
    expect(ended).toMatchObject({ how: 'exit', exitCode: 3, text: `${folder}\nred\nlast\n`, truncated: false })
  })

  it('keeps both ends of a long output and says what is missing', async () => {
    const { text, truncated } = await runner().command('seq 1 100000', { folder, outputLimit: 1000 })
    expect(truncated).toBe(true)
    // The numbers come to 588,895 bytes against a limit of 1000. The notice stands on a line of
    // its own, and the next check leaves about a hundred characters for it.
    expect(text).toMatch(/^1\n2\n[\d\n]+… [\d,]+ bytes left out …\n[\d\n]+\n100000\n$/)
    expect(text.length).toBeLessThan(1100)
  })

  it.each([undefined, 'off', 'strict'] as const)(
    'shows the whole of a long output to those who were told its name (%s)',
    async (profile) => {
      const run = runner()
      const long = await run.begin('seq 1 100000', { folder })
      // The file is complete only when the command has ended; before that its last line might not
      // be 100000.
      await long.ended
      // A shell hands on a pattern that matches nothing as it stands, so the single complaint from
      // `cat` below means that listing finds no such file, while the full name opens one.
      const look = async (line: string) => (await run.command(line, { folder, reach: { profile } })).text
      expect(await look(`tail -n 1 ${long.whole}`)).toBe('100000\n')
      // Other tests run other Engines at the same time, and files come and go.
      expect(await look(`cat /tmp/ridavuz-output-${process.pid}-*/*`)).toMatch(/^cat: .*No such file.*\n$/)
    },
  )

  it('can be looked at, typed into, waited for and stopped', async () => {
    // If the input closed too early, the loop would finish and the long sleep would hold the
    // command open instead of letting it exit by itself.
    const talk = 'echo $COLUMNS; while read -r name; do echo "Hello $name"; done; sleep 600'
    const size = { columns: 72, rows: 20 }
    const command = await runner().begin(talk, { folder, size, takesInput: true })
    await expect.poll(command.output).toBe('72\n')
    command.input('you\n')
    await expect.poll(command.output).toBe('72\nHello you\n')
    // `72` and its newline are 3 bytes, `Hello you` and its newline 10, together 13. So short an
    // output is all in the text, and there is no file with the whole of it.
    expect([command.written, command.whole]).toEqual([13, null])
    command.stop()
    expect(await command.ended).toMatchObject({ how: 'stopped', text: '72\nHello you\n' })
    // Whoever doesn't say that somebody types gets no command that waits for it.
    expect(await runner().command('cat; printf "10%%\\r100%%\\n"', { folder })).toMatchObject({ text: '100%\n' })
  })

  it.each(['sandboxed', 'plain'])('ends whole when its time is over, when stopped and when done (%s)', async (how) => {
    const path = how === 'plain' ? withoutSandbox() : process.env.PATH
    const run = runner({ environment: { PATH: path, HOME: root } })
    // Shows which of the two cases is really running: the write beyond the folder succeeds only
    // without a sandbox.
    const tried = await run.command('echo out > ../outside', { folder })
    expect(tried.exitCode === 0).toBe(how === 'plain')
    // At least 4000 seconds, so no sleep runs out during the test. The random part tells these
    // processes from those of other tests in the process list.
    const mark = `${4000 + Math.floor(Math.random() * 1e6)}.5`
    const late = run.command(`sleep ${mark} & sleep ${mark}`, { folder, timeLimit: 100 })
    expect(await late).toMatchObject({ how: 'time' })
    const stop = new AbortController()
    // The file `ready` appears after the trap is set, so a stop that waits for it can't come too
    // early. The sleep runs in the background because a shell puts off a trap until its foreground
    // program ends, while `wait` is interrupted at once.
    const tidy = `trap 'echo tidy; exit 0' TERM; : > ready; sleep ${mark} & wait`
    const asked = run.command(tidy, { folder, signal: stop.signal })
    await expect.poll(() => existsSync(join(folder, 'ready'))).toBe(true)
    stop.abort()
    expect(await asked).toMatchObject({ how: 'stopped', text: 'tidy\n' })
    // `setsid` moves the sleep into a session of its own, where a signal to the command's process
    // group doesn't arrive. The full path is needed because the PATH of the plain case has no
    // `setsid`.
    const away = `/usr/bin/setsid sleep ${mark}`
    const left = run.command(`(sleep ${mark} > /dev/null &); (${away} &); sleep 0.1; echo done`, { folder })
    // The second sleep still holds the command's output open, yet the answer has to come with the
    // shell's own exit.
    expect(await left).toMatchObject({ how: 'exit', exitCode: 0, text: 'done\n' })
    // Every sleep above carries the same mark, so this one check covers the timed-out, the stopped
    // and the finished command.
    await expect.poll(() => running(mark)).toBe(false)
  })

  // The second column is source text, not a function: it is pasted behind `createRun(...)` in a
  // program that runs as a separate process, which can be killed without killing the tests.
  it.each([
    ['sandboxed', '.command(line, { folder })'],
    ['plain', '.command(line, { folder })'],
    // Whoever has set it up may have named other programs for it than the usual ones.
    [
      'plain',
      `.talk({ file: '/bin/sh', args: ['-c', line], folder, reach: {}, environment: { PATH: folder }, hear() {} })`,
    ],
  ])('ends with the Engine, even a killed one (%s, %s)', async (how, call) => {
    const program = join(root, 'engine.mjs')
    const entry = `import { createRun } from './run.ts'
      const [PATH, folder, line] = process.argv.slice(2)
      createRun({ environment: { PATH }, keys: [], hidden: [] })${call}`
    const resolveDir = import.meta.dirname
    // Bundled because the result lies in `root`, outside the project, where Node couldn't resolve
    // the imports. `resolveDir` makes `./run.ts` mean the one beside this test.
    buildSync({
      stdin: { contents: entry, resolveDir },
      bundle: true,
      platform: 'node',
      format: 'esm',
      outfile: program,
    })
    const mark = `${5000 + Math.floor(Math.random() * 1e6)}.5`
    const path = how === 'plain' ? withoutSandbox() : process.env.PATH!
    // One stays in the command's group, the other doesn't.
    const line = `(/usr/bin/setsid /usr/bin/sleep ${mark} &); /usr/bin/sleep ${mark}; true`
    const engine = spawn(process.execPath, [program, path, folder, line], { stdio: 'inherit' })
    try {
      await expect.poll(() => running(mark)).toBe(true)
    } finally {
      // SIGKILL can't be caught, so no handler in the Engine gets to clean up; the end of its
      // children has to come about without it. In `finally`, so that a failed wait leaves no
      // Engine behind.
      engine.kill('SIGKILL')
    }
    await expect.poll(() => running(mark)).toBe(false)
  })
})

describe('the sandbox', () => {
  it('lets a command write in the folder alone', async () => {
    writeFileSync(join(root, 'outside'), 'as it was')
    const { text } = await runner().command('echo in > inside; echo out > ../outside; echo t > /tmp/x && cat /tmp/x', {
      folder,
    })
    expect(readFileSync(join(folder, 'inside'), 'utf8')).toBe('in\n')
    expect(readFileSync(join(root, 'outside'), 'utf8')).toBe('as it was')
    // The refused write doesn't stop the line, and the `t` read back shows that /tmp can be
    // written to.
    expect(text).toMatch(/Read-only file system\nt\n$/)
  })

  it('hides the data of the application, also around a folder that lies in it', async () => {
    const home = join(root, '.ridavuz')
    const scratch = join(home, 'scratch', 'default')
    const store = join(home, 'tasks', 'runtime')
    for (const path of [scratch, store, join(root, '.ssh')]) mkdirSync(path, { recursive: true })
    for (const path of [home, store, join(root, '.ssh')]) writeFileSync(join(path, 'secret'), token)
    // A hidden folder may not exist, and commands must still run. `.ssh` isn't named here, yet has
    // to stay out of sight, as it lies in the home folder.
    const run = runner({ hidden: [home, store, join(root, 'missing')] })
    const look = `grep -rs ${token.slice(4)} ${root}; echo "searched"`
    // Beside the hidden folder, inside it, and above it, where the work folder is the home folder
    // itself. The word `searched` tells an empty search from a command that didn't run.
    for (const place of [folder, scratch, root]) {
      const { text } = await run.command(look, { folder: place })
      expect(text, place).toBe('searched\n')
    }
    // The scratch folder lies within a hidden one, but as the work folder it is the real one: the
    // note is there on disk afterwards.
    await run.command('echo mine > note', { folder: scratch })
    expect(readFileSync(join(scratch, 'note'), 'utf8')).toBe('mine\n')
  })

  describe('beside a screen and programs that listen', () => {
    const doors: ReturnType<typeof listen>[] = []
    let screen: string
    let run: ReturnType<typeof createRun>

    /** Answers which of these let a command in. */
    const open = async (addresses: Record<string, string | number>) => {
      // Each address that accepts prints its name; a refusal is swallowed and prints nothing.
      // `JSON.stringify` escapes the zero byte that the screen's address begins with.
      const knock = `for (const [name, at] of Object.entries(${JSON.stringify(addresses)}))
        require('net').connect(at, function () { console.log(name); this.end() }).on('error', () => {})`
      writeFileSync(join(folder, 'knock.js'), knock)
      const { text } = await run.command(`${process.execPath} knock.js`, { folder })
      // Connections succeed in no fixed order, hence the sorting.
      return text.split('\n').filter(Boolean).sort()
    }
    const door = async (at: string | number) => {
      // Only a socket with a path needs a folder. The screen's address begins with a zero byte, so
      // it is left alone here.
      if (typeof at === 'string' && at.startsWith('/')) mkdirSync(join(at, '..'), { recursive: true })
      const server = listen((socket) => socket.end()).listen(at)
      doors.push(server)
      await new Promise((done) => server.once('listening', done))
      // For port 0 the system picks a free one, and since 0 counts as false, the port actually
      // chosen is returned.
      return at || (server.address() as { port: number }).port
    }

    beforeEach(async () => {
      // As a display has it beside the one in /tmp: an address that lies in no folder.
      screen = `\0/tmp/.X11-unix/X${1e6 + Math.floor(Math.random() * 1e6)}`
      await door(screen)
    })
    afterEach(() => {
      for (const server of doors.splice(0)) server.close()
    })

    it('lets a command reach servers, but neither the screen nor what acts for the person', async () => {
      const session = join(root, 'session')
      const environment = {
        PATH: process.env.PATH,
        HOME: root,
        DISPLAY: ':0',
        WAYLAND_DISPLAY: 'wayland-0',
        XAUTHORITY: join(root, 'cookie'),
        XDG_RUNTIME_DIR: session,
        SSH_AUTH_SOCK: join(session, 'agent'),
      }
      for (const name of ['cookie', '.Xauthority']) writeFileSync(join(root, name), token)
      // `open` uses this shared `run`, so it has to be set before the first call.
      run = runner({ environment })
      const addresses = {
        agent: await door(join(session, 'agent')),
        terminal: await door(join(root, '.terminal', 'socket')),
        database: await door(join(folder, 'db', 'socket')),
        server: await door(0),
      }
      // The database's socket lies in the work folder and the server is reached by port. The agent
      // lies in the session's folder and the terminal's socket in the home folder, and both stay
      // shut.
      expect(await open(addresses)).toEqual(['database', 'server'])
      const look = `env | grep -E 'DISPLAY|XAUTH|SSH_AUTH'; cat ${root}/cookie ${root}/.Xauthority 2> /dev/null; stat -c %a $XDG_RUNTIME_DIR`
      // Only `stat` has anything to print: the variables and both cookie files are gone, while the
      // session's folder still exists for the command, open to its owner alone.
      expect((await run.command(look, { folder })).text).toBe('700\n')

      // A release such as 6.12.3 gives 6 and 12 and counts as able to shut the screen's address;
      // 5.15 doesn't. On the older ones `sandbox` answers `none`.
      const [major = 0, minor = 0] = release().split('.').map(Number)
      const canShut = major > 6 || (major === 6 && minor >= 12)
      expect(await run.sandbox()).toBe(canShut ? 'linux-bwrap' : 'none')
      expect(await open({ screen })).toEqual(canShut ? [] : ['screen'])
    })

    it('promises nothing where the screen stays open, and still fences', async () => {
      // `withoutSandbox` gives a PATH with no `bwrap`, so the script written next is the one
      // found. It hands on whatever doesn't mention `syscall` to the real program.
      const bin = withoutSandbox()
      // The system has no such rule: whatever asks for it fails.
      writeFileSync(join(bin, 'bwrap'), '#!/bin/sh\ncase "$*" in *syscall*) exit 1; esac\nexec /usr/bin/bwrap "$@"\n')
      chmodSync(join(bin, 'bwrap'), 0o755)
      run = runner({ environment: { PATH: bin, HOME: root } })
      expect(await run.sandbox()).toBe('none')
      expect(await open({ screen })).toEqual(['screen'])
      expect((await run.command('echo out > ../outside', { folder })).text).toContain('Read-only file system')
    })
  })

  it.each([undefined, 'strict'] as const)(
    'finds programs that lie among the sockets of the session (%s)',
    async (profile) => {
      const session = join(root, 'session')
      const version = join(root, 'versions', 'v20')
      for (const path of [join(session, 'own'), join(session, 'shells'), join(version, 'bin'), join(version, 'lib')]) {
        mkdirSync(path, { recursive: true })
      }
      const script = (path: string, says: string) => writeFileSync(path, `#!/bin/sh\necho ${says}\n`, { mode: 0o755 })
      script(join(version, 'lib', 'npm'), 'npm')
      // A chain of links: `shells/1/bin/npm` leads to `bin/npm` in the version's folder and from
      // there to `lib/npm`. Showing the `bin` folder alone would leave the last link dangling.
      symlinkSync('../lib/npm', join(version, 'bin', 'npm'))
      symlinkSync(version, join(session, 'shells', '1'))
      script(join(session, 'own', 'mine'), 'mine')
      writeFileSync(join(session, 'secret'), token)
      // The session's folder is on the PATH itself, which mustn't uncover it: the listing below
      // has `own` and `shells`, but not `secret`.
      const PATH = [join(session, 'shells', '1', 'bin'), join(session, 'own'), session, process.env.PATH].join(':')
      const run = runner({ environment: { PATH, HOME: root, XDG_RUNTIME_DIR: session } })
      const { text } = await run.command(`npm; mine; ls ${session}`, { folder, ...(profile && { reach: { profile } }) })
      expect(text).toBe('npm\nmine\nown\nshells\n')
    },
  )

  it('has commits made without a signature, for which the key is out of reach', async () => {
    writeFileSync(
      join(root, '.gitconfig'),
      '[user]\nname = Me\nemail = me@example.org\n[commit]\ngpgSign = true\n[tag]\ngpgSign = true\n',
    )
    // `%G?` prints N for a commit without a signature, right behind the subject, hence `OneN`. As
    // `&&` joins the steps, a commit or tag that failed at signing would leave no such line.
    const commit = 'git init -q && git commit -q --allow-empty -m One && git tag -m Tag v1 && git log --format=%s%G?'
    expect((await runner().command(commit, { folder })).text).toBe('OneN\n')
  })

  it('leaves a command without any key that opens the Engine', async () => {
    const server = createServer((request, answer) => {
      answer.statusCode = request.headers.authorization === `Bearer ${token}` ? 200 : 401
      answer.end()
    })
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
    const { port } = server.address() as { port: number }
    // A process that holds the token in its environment, as the Engine itself does.
    process.env.RIDAVUZ_TEST_TOKEN = token
    try {
      // This copy is taken after the variable was set, so the token does go into `createRun` and
      // has to be dropped there.
      const run = runner({ environment: { ...process.env, HOME: root }, keys: [token] })
      const everything = 'env; cat /proc/*/environ /proc/*/cmdline 2>/dev/null | tr "\\0" "\\n"; ls /proc'
      for (const place of [folder, '/']) {
        // The limit is far above the usual so that nothing is left out in the middle, where a
        // leaked token would go unnoticed.
        const { text } = await run.command(everything, { folder: place, outputLimit: 1e7 })
        expect(text).toContain(`HOME=${root}`)
        expect(text).not.toContain(token)
        // Looks beyond the known token: every long word that could be a key is tried at the
        // server, once each, and none may open it.
        const words = new Set(text.split(/[\s=:]+/).filter((word) => /^[\w-]{20,}$/.test(word)))
        for (const word of words) {
          const { status } = await fetch(`http://127.0.0.1:${port}`, { headers: { authorization: `Bearer ${word}` } })
          expect(status).toBe(401)
        }
      }
    } finally {
      // Later tests in this process share its environment.
      delete process.env.RIDAVUZ_TEST_TOKEN
      server.close()
    }
  })
})

it('cuts what it leaves out at whole lines, whatever the pieces', () => {
  const lines = Array.from({ length: 500 }, (_, at) => `line ${at}\n`).join('')
  // The text has 4390 bytes, so the sizes run from single bytes to everything in one write, and
  // the cut must not depend on them.
  for (const size of [1, 7, 64, 5000]) {
    const output = createOutput(200)
    for (let at = 0; at < lines.length; at += size) output.write(Buffer.from(lines.slice(at, at + size)))
    const text = outputText(output.read())
    // One comma is enough to remove, as the number stays below a million.
    const missing = Number(/… ([\d,]+) bytes/.exec(text)![1]!.replace(',', ''))
    const [before, after] = text.split(/… .* …\n/) as [string, string]
    expect(lines.startsWith(before) && lines.endsWith(after)).toBe(true)
    // Kept and missing bytes have to add up exactly. Lengths in characters will do, since the text
    // is plain ASCII.
    expect(before.length + after.length + missing).toBe(lines.length)
  }
})

const running = (mark: string) => {
  const all = execFileSync('ps', ['axo', 'stat,args'], { encoding: 'utf8' }).split('\n')
  // A zombie has ended and only waits to be collected, so it doesn't count. The pattern starts at
  // the program's name, so a shell that merely has the sleep in its arguments doesn't match.
  return all.some((line) => !line.startsWith('Z') && new RegExp(`^\\S+ +(/usr/bin/)?sleep ${mark}`).test(line))
}

/** Folders with the usual programs, but without the one that makes sandboxes. */
function withoutSandbox() {
  const bin = join(root, 'bin')
  // Fails if the folder exists, so a test can call this once.
  mkdirSync(bin)
  for (const name of ['sleep', 'bash', 'grep']) {
    // `exec` replaces the shell, so the process list shows `/usr/bin/sleep` itself, which
    // `running` recognises.
    writeFileSync(join(bin, name), `#!/bin/sh\nexec /usr/bin/${name} "$@"\n`)
    chmodSync(join(bin, name), 0o755)
  }
  return bin
}
