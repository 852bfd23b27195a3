// What the program needs of the computer itself: a browser, and on Linux a few small programs.
import { spawn } from 'node:child_process'
import { accessSync, constants, existsSync, readdirSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { findBrowser } from './browser.mjs'
import { run } from './run.mjs'

/** By program, the package that brings it; where the systems disagree, one for each installer. */
const packages = {
  browser: 'chromium',
  Xvfb: { apt: 'xvfb', dnf: 'xorg-x11-server-Xvfb', pacman: 'xorg-server-xvfb' },
  openbox: 'openbox',
  bwrap: 'bubblewrap',
  // For tests alone: a keyring, and what presses keys and moves windows as a person does.
  'gnome-keyring-daemon': 'gnome-keyring',
  'dbus-run-session': { apt: 'dbus', dnf: 'dbus-daemon', pacman: 'dbus' },
  // By which programs say in words what their windows show.
  windowWords: ['at-spi2-core', 'python3-gi', 'gir1.2-atspi-2.0'],
  // A display with a mouse and a keyboard that programs take for a person's.
  Xvnc: { apt: 'tigervnc-standalone-server', dnf: 'tigervnc-server-minimal', pacman: 'tigervnc' },
  xdotool: 'xdotool',
  wmctrl: 'wmctrl',
  git: 'git',
}

const packagesFor = (programs, installer) =>
  programs.flatMap((program) => packages[program][installer] ?? packages[program])

function onPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

/** No program of its own stands for it. */
function hasWindowWords() {
  const types = readdirSync('/usr/lib').map((folder) => `/usr/lib/${folder}/girepository-1.0/Atspi-2.0.typelib`)
  const needed = ['/usr/libexec/at-spi-bus-launcher', '/usr/lib/python3/dist-packages/gi']
  return needed.every(existsSync) && types.some(existsSync)
}

export const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

/** Sees to it that all `wanted` programs are there, and answers the browser's path. The packages must be there. */
export async function systemReady(wanted) {
  let browser = await findBrowser()
  function isMissing(program) {
    if (program === 'browser') return !browser
    return process.platform === 'linux' && !(program === 'windowWords' ? hasWindowWords() : onPath(program))
  }
  // A wrong setting is the person's to mend, no reason to install another browser.
  const setting = process.env.RIDAVUZ_BROWSER
  const canInstall = (program) => isMissing(program) && !(program === 'browser' && setting)

  if (wanted.some(canInstall) && process.platform === 'linux' && process.getuid() === 0 && onPath('apt-get')) {
    await install(packagesFor(wanted.filter(canInstall), 'apt'))
    browser = await findBrowser()
  }
  const missing = wanted.filter(isMissing)
  if (missing.length) {
    const about = {
      browser: setting
        ? `RIDAVUZ_BROWSER is "${setting}", which is no program here.`
        : 'There is no browser to draw the windows with: Chromium, Chrome, Edge or another of their family.',
      Xvfb: 'There is no display, and no virtual one to run on.',
      bwrap: 'Without bubblewrap, commands of the agent run without a sandbox.',
    }
    for (const program of missing) if (about[program]) console.error(about[program])
    const installable = wanted.filter(canInstall)
    if (installable.length) console.error(`To install what is missing:\n  ${installCommand(installable)}`)
    if (missing.includes('browser') || missing.includes('Xvfb')) process.exit(1)
  }
  return browser
}

function installCommand(missing) {
  if (process.platform === 'darwin') return 'brew install --cask google-chrome'
  if (process.platform === 'win32') return 'winget install Google.Chrome'
  if (onPath('dnf')) return `sudo dnf install ${packagesFor(missing, 'dnf').join(' ')}`
  if (onPath('pacman')) return `sudo pacman -S ${packagesFor(missing, 'pacman').join(' ')}`
  return `sudo apt-get install --no-install-recommends ${packagesFor(missing, 'apt').join(' ')}`
}

const quiet = { ...process.env, LC_ALL: 'C', DEBIAN_FRONTEND: 'noninteractive' }

async function install(packages) {
  console.log(`Installing ${packages.join(', ')} …`)
  // The package lists have a lock of their own, for which apt never waits.
  const until = Date.now() + 300_000
  let update = await apt(['update'])
  while (update.code !== 0 && /Could not get lock|Unable to lock/.test(update.text) && Date.now() < until) {
    show('another installation is running, waiting for it')
    await new Promise((again) => setTimeout(again, 1_000))
    update = await apt(['update'])
  }
  const add = () => apt(['install', '-qy', '--no-install-recommends', '-o', 'DPkg::Lock::Timeout=300', ...packages])
  let done = await add()
  if (done.text.includes('dpkg --configure -a')) {
    show('finishing an installation that was broken off')
    await run('dpkg', ['--configure', '-a'], { stdio: 'ignore', env: quiet })
    done = await add()
  }
  if (done.code !== 0) console.error(`${update.code === 0 ? '' : update.text}${done.text}\nThe installation failed.`)
}

/** Shows apt's progress in a few words and keeps its long text for the case that it fails. */
function apt(args) {
  return new Promise((ended) => {
    const child = spawn('apt-get', ['-o', 'APT::Status-Fd=3', ...args], {
      stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
      env: quiet,
    })
    let text = ''
    for (const output of [child.stdout, child.stderr]) {
      output.setEncoding('utf8').on('data', (part) => {
        if (part.includes('Waiting for cache lock')) show('another installation is running, waiting for it')
        text += part
      })
    }
    child.stdio[3].setEncoding('utf8').on('data', (lines) => {
      // "dlstatus:<number>:<percent>:<words>" while it loads, "pmstatus:<package>:<percent>:<words>" after that
      const [, kind, percent] = /(dl|pm)status:.*?:([\d.]+):.*\n?$/.exec(lines) ?? []
      if (kind && args[0] === 'install')
        show(`${kind === 'dl' ? 'loading' : 'installing'}, ${Math.floor(percent / 20) * 20} %`)
    })
    child.once('error', (error) => ended({ code: 1, text: error.message }))
    child.once('close', (code) => ended({ code, text }))
  })
}

let shown = ''
function show(words) {
  if (words !== shown) console.log(`  ${words}`)
  shown = words
}
