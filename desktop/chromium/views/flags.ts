/** How a browser for foreign pages is started: on the open network, like the person's own, but without a life of its own. */
import { crashDumpFolder, languageFlags } from '#desktop/chromium/browser/flags.ts'

const always = [
  '--headless=new',
  '--remote-debugging-pipe',
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--test-type',
  '--noerrdialogs',
  '--disable-auto-reload',
  '--disable-default-apps',
  '--disable-search-engine-choice-screen',
  '--password-store=basic',
  '--use-mock-keychain',
  // Who asks for the screen is refused, instead of waiting for a person who never sees the question.
  '--use-fake-ui-for-media-stream=deny',
  // These would wait for a choice in a window that nobody sees. So pages know that there are none.
  '--disable-blink-features=DocumentPictureInPictureAPI,EyeDropperAPI,FileSystemAccessLocal,Serial,WebAuth,WebBluetooth,WebHID,WebShare,WebUSB',
  // The pages' requests are all that it sends.
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-domain-reliability',
  '--disable-sync',
  '--no-pings',
  '--metrics-recording-only',
  '--allow-browser-signin=false',
  '--disable-features=AutofillServerCommunication,MediaRouter,OptimizationHints,Translate',
  // The name of the application's own pages leads nowhere here.
  '--host-resolver-rules=MAP ridavuz.invalid ~NOTFOUND, MAP *.ridavuz.invalid ~NOTFOUND',
]

interface ForeignFlagNeeds {
  folder: string
  root: boolean
  languages: readonly string[]
  userAgent: string
  sharpness: number
}

export const foreignFlags = (needs: ForeignFlagNeeds) => [
  ...always,
  ...languageFlags(needs.languages),
  `--user-data-dir=${needs.folder}`,
  // Else it would say that nobody sees its windows, and some pages would refuse.
  `--user-agent=${needs.userAgent}`,
  // A page alone can't have its pictures made sharper.
  `--force-device-scale-factor=${needs.sharpness}`,
  ...(needs.root ? ['--no-sandbox'] : []),
]

export const foreignEnvironment = (environment: Readonly<Record<string, string | undefined>>, folder: string) => ({
  ...environment,
  BREAKPAD_DUMP_LOCATION: crashDumpFolder(folder),
  CHROME_HEADLESS: '1',
})
