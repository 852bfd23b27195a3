// The platform on this computer, for accounts without a network: built with the program, and started with it for whoever
// has named no other one. An installed program never has it.
import { spawn } from 'node:child_process'
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('../..', import.meta.url))
/** What it remembers from start to start. */
const kept = join(root, '.build/platform')

export async function buildPlatform(folder) {
  const { build } = await import('esbuild')
  const look = join(folder, 'look')
  const shared = { absWorkingDir: root, bundle: true, logLevel: 'warning' }
  mkdirSync(look, { recursive: true })
  copyFileSync(join(root, 'platform/signIn/page/theme.js'), join(look, 'theme.js'))
  await Promise.all([
    build({
      ...shared,
      entryPoints: ['platform/start/platform.ts'],
      outfile: join(folder, 'platform.js'),
      platform: 'node',
      format: 'esm',
      packages: 'external',
      target: 'node20',
    }),
    build({
      ...shared,
      entryPoints: ['platform/signIn/page/signIn.css'],
      outdir: look,
      minify: true,
      target: 'chrome120',
      loader: { '.woff2': 'file' },
      assetNames: 'fonts/[name]',
    }),
  ])
}

/** By these variables host and Engine find their platform. Both must mean the same one. */
export async function platformReady({ RIDAVUZ_PLATFORM_URL, RIDAVUZ_PLATFORM_FILE } = process.env) {
  mkdirSync(kept, { recursive: true })
  const url = RIDAVUZ_PLATFORM_URL?.trim() || (await startPlatform())
  if (!url) return {}
  const entry = !RIDAVUZ_PLATFORM_URL?.trim() && read(join(kept, 'data/entry'))
  const found = { RIDAVUZ_PLATFORM_URL: url, ...(entry && { RIDAVUZ_PLATFORM_ENTRY: entry }) }
  if (RIDAVUZ_PLATFORM_FILE) return found
  // A file for each platform: another start may use another one, and Engines look again and again.
  const settings = join(kept, `${encodeURIComponent(url)}.toml`)
  writeFileSync(settings, `platform_url = ${JSON.stringify(url)}\n`)
  return { ...found, RIDAVUZ_PLATFORM_FILE: settings }
}

/** Makes something there that no page makes. Answers what was made; throws in words when it can't be. */
export async function makeOnPlatform(kind, fields) {
  const address = read(join(kept, 'address'))
  if (!(await isPlatform(address))) throw new Error('The platform isn’t running. Begin with `npm start`.')
  const answer = await fetch(new URL(`/api/dev/${encodeURIComponent(kind)}`, address), {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-ridavuz-entry': read(join(kept, 'data/entry')) },
    body: JSON.stringify(fields),
  })
  const told = await answer.json()
  if (!answer.ok) throw new Error(`The platform says: ${told.error?.message ?? answer.status}`)
  return told
}

/**
 * Answers where it listens: at the same port every time, because an account belongs to an address. It ends with this
 * process.
 */
async function startPlatform() {
  const address = join(kept, 'address')
  const before = read(address)
  const port = URL.parse(before)?.port || '0'
  let url = await launch(port)
  // Another start may have one running, and then it serves both.
  if (!url && (await isPlatform(before))) return before
  if (!url && port !== '0') url = await launch('0')
  if (url) writeFileSync(address, url)
  else console.error('The local platform did not start, so nobody can sign in.')
  return url
}

/** Its computers think with the person's own model servers. */
function settings({ RIDAVUZ_CONFIG_PATH, RIDAVUZ_HOME } = process.env) {
  return RIDAVUZ_CONFIG_PATH || join(RIDAVUZ_HOME || join(homedir(), '.ridavuz'), 'config.toml')
}

function launch(port) {
  const about = {
    ...{ port, folder: join(kept, 'data'), settings: settings() },
    ...{ engine: join(root, 'dist/host/ridavuz'), marketplace: join(root, 'marketplace') },
  }
  const child = spawn(
    process.execPath,
    [
      join(root, 'dist/platform/platform.js'),
      ...Object.entries(about).flatMap(([name, value]) => [`--${name}`, value]),
    ],
    // In a group of its own: Ctrl+C ends the application, and that still has things to say to its platform.
    { stdio: ['ignore', 'ignore', 'ignore', 'ipc'], detached: true },
  )
  return new Promise((started) => {
    child.once('message', (url) => {
      child.unref()
      child.channel?.unref()
      // Whoever is signed in there goes on once it is back, so it comes back by itself when something has ended it.
      child.once('exit', (code) => code !== 0 && setTimeout(launch, 1000, URL.parse(url).port).unref())
      started(url)
    })
    child.once('error', () => started(null))
    child.once('exit', () => started(null))
  })
}

async function isPlatform(url) {
  try {
    const answer = await fetch(new URL('/health', url), { signal: AbortSignal.timeout(1_000) })
    return (await answer.json()).service === 'ridavuz-platform'
  } catch {
    return false
  }
}

function read(file) {
  try {
    return readFileSync(file, 'utf8').trim()
  } catch {
    return ''
  }
}
