/** How the browser is started: as the application's own window maker, without its own life on the network. */
import { join } from 'node:path'
import type { StartSwitches } from '#desktop/shell.ts'

const nowhere = 'http://127.0.0.1:9/'

const always = [
  '--no-startup-window',
  '--profile-directory=Default',
  '--no-first-run',
  '--no-default-browser-check',
  // Else a bar in each window complains about the flags below.
  '--test-type',
  '--noerrdialogs',
  '--hide-crash-restore-bubble',
  '--disable-hang-monitor',
  '--disable-default-apps',
  '--disable-search-engine-choice-screen',
  '--password-store=basic',
  '--use-mock-keychain',
  // Nothing calls home: measured with a network log.
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-domain-reliability',
  '--disable-sync',
  '--disable-quic',
  '--no-pings',
  '--metrics-recording-only',
  '--allow-browser-signin=false',
  `--component-updater=url-source=${nowhere}`,
  `--gaia-url=${nowhere}`,
  // Pages reach the host by requests that never leave the browser, and nothing else: no name and no address resolves,
  // and peer connections have no way out past that.
  '--host-resolver-rules=MAP * ~NOTFOUND',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  // Pages may forbid their frames to take the focus while the person is elsewhere.
  '--enable-features=BlockingFocusWithoutUserActivation',
]

const disabledFeatures = [
  'AutofillServerCommunication',
  'FreezingOnBatterySaver',
  'InfiniteTabsFreezing',
  // With it a page that is shown never packs away the text of its scripts, which it hardly reads again.
  'LessAggressiveParkableString',
  'MediaRouter',
  // A page asks for each of its files once, and needn't keep them in case it asks again.
  'MemoryCacheStrongReference',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'Translate',
]

export interface FlagNeeds {
  system: string
  root: boolean
  environment: Readonly<Record<string, string | undefined>>
  /** What the person reads, where the system says so. */
  languages: readonly string[]
  profileFolder: string
  switches: StartSwitches
  /** Opens the browser to test tools on this port; 0 is any free one. */
  debugPort: number | null
  /** Keeps drawing windows that others cover. */
  drawCovered: boolean
}

/** By itself a browser tells pages only of languages that it has files for, and often that is English alone. */
export const languageFlags = (languages: readonly string[]) =>
  languages.length > 0 ? [`--accept-lang=${languages.join(',')}`] : []

export function browserFlags(needs: FlagNeeds): string[] {
  const { system, environment, switches } = needs
  const flags = [
    '--remote-debugging-pipe',
    '--enable-unsafe-extension-debugging',
    `--user-data-dir=${needs.profileFolder}`,
    ...always,
    ...languageFlags(needs.languages),
    // Of two such flags the browser would hear only the last.
    `--disable-features=${[...disabledFeatures, ...(switches.disabledFeatures ?? [])].join(',')}`,
  ]
  // A Wayland program can't place its windows; through X they come back where they were.
  if (system === 'linux' && environment.DISPLAY) flags.push('--ozone-platform=x11')
  if (system === 'linux') flags.push('--class=Ridavuz')
  // The browser's sandbox doesn't work for root; for everybody else it stays on.
  if (needs.root) flags.push('--no-sandbox')
  if (switches.reducedMotion) flags.push('--force-prefers-reduced-motion')
  if (switches.hardwareAcceleration === false) flags.push('--disable-gpu')
  if (needs.debugPort !== null) flags.push(`--remote-debugging-port=${needs.debugPort}`)
  if (needs.drawCovered) flags.push('--disable-backgrounding-occluded-windows')
  return flags
}

/** Where the browser leaves the dumps of its crashed processes. */
export const crashDumpFolder = (profileFolder: string) => join(profileFolder, 'Crashpad')

/** Without a place of their own, the dumps lie among those of the browser that the person uses. */
export const browserEnvironment = ({ environment, profileFolder }: FlagNeeds) => ({
  ...environment,
  BREAKPAD_DUMP_LOCATION: crashDumpFolder(profileFolder),
  // A browser that nobody attends to never sends a dump, whatever the person has allowed their own one.
  CHROME_HEADLESS: '1',
})
