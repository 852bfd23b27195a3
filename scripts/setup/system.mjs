// What the program needs of the computer itself: a browser, and on Linux a few small programs.
import { spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { findBrowser } from './browser.mjs'

/** The program that tells whether a thing is there, and the package that brings it. */
const things = {
  browser: { apt: 'chromium', dnf: 'chromium', pacman: 'chromium' },
  display: { program: 'Xvfb', apt: 'xvfb', dnf: 'xorg-x11-server-Xvfb', pacman: 'xorg-server-xvfb' },
  windows: { program: 'openbox', apt: 'openbox', dnf: 'openbox', pacman: 'openbox' },
  sandbox: { program: 'bwrap', apt: 'bubblewrap', dnf: 'bubblewrap', pacman: 'bubblewrap' },
  keyring: { program: 'gnome-keyring-daemon', apt: 'gnome-keyring', dnf: 'gnome-keyring', pacman: 'gnome-keyring' },
  bus: { program: 'dbus-run-session', apt: 'dbus', dnf: 'dbus-daemon', pacman: 'dbus' },
}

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

export const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

/** Sees to it that all `wanted` things are there, and answers the browser's path. The packages must be there. */
export async function systemReady(wanted) {
  let browser = await findBrowser()
  const isMissing = (thing) =>
    thing === 'browser' ? !browser : process.platform === 'linux' && !onPath(things[thing].program)
  // A wrong setting is the person's to mend, no reason to install another browser.
  const setting = process.env.RIDAVUZ_BROWSER
  const canInstall = (thing) => isMissing(thing) && !(thing === 'browser' && setting)

  if (wanted.some(canInstall) && process.platform === 'linux' && process.getuid() === 0 && onPath('apt-get')) {
    await install(wanted.filter(canInstall).map((thing) => things[thing].apt))
    browser = await findBrowser()
  }
  const missing = wanted.filter(isMissing)
  if (missing.length) {
    const about = {
      browser: setting
        ? `RIDAVUZ_BROWSER is "${setting}", which is no program here.`
        : 'There is no browser to draw the windows with: Chromium, Chrome, Edge or another of their family.',
      display: 'There is no display, and no virtual one to run on.',
      sandbox: 'Without bubblewrap, commands of the agent run without a sandbox.',
    }
    for (const thing of missing) if (about[thing]) console.error(about[thing])
    const installable = wanted.filter(canInstall)
    if (installable.length) console.error(`To install what is missing:\n  ${installCommand(installable)}`)
    if (missing.includes('browser') || missing.includes('display')) process.exit(1)
  }
  return browser
}

function installCommand(missing) {
  if (process.platform === 'darwin') return 'brew install --cask google-chrome'
  if (process.platform === 'win32') return 'winget install Google.Chrome'
  const packages = (manager) => missing.map((thing) => things[thing][manager]).join(' ')
  if (onPath('dnf')) return `sudo dnf install ${packages('dnf')}`
  if (onPath('pacman')) return `sudo pacman -S ${packages('pacman')}`
  return `sudo apt-get install --no-install-recommends ${packages('apt')}`
}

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
  const done = await apt(['install', '-qy', '--no-install-recommends', '-o', 'DPkg::Lock::Timeout=300', ...packages])
  if (done.code !== 0) console.error(`${update.code === 0 ? '' : update.text}${done.text}\nThe installation failed.`)
}

/** Shows apt's progress in a few words and keeps its long text for the case that it fails. */
function apt(args) {
  return new Promise((ended) => {
    const child = spawn('apt-get', ['-o', 'APT::Status-Fd=3', ...args], {
      stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
      env: { ...process.env, LC_ALL: 'C', DEBIAN_FRONTEND: 'noninteractive' },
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
