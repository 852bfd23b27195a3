/**
 * Where people have keys, passwords and sign-ins that no build needs. What one may need stays in reach: `.npmrc`, `.netrc`,
 * `.docker`, `.kube`. The settings tell people both.
 */
import { readdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { read } from './ordinary.ts'

/**
 * Paths below the home folder. Where a name has a slash, only its first part is looked for: with a
 * `.fly` folder there, `.fly/config.yml` is given back whether or not that file exists.
 */
const inHome = [
  ...['.ssh', '.gnupg', '.vault-token', '.git-credentials', '.gcm'],
  ...['.password-store', '.1password', '.op', '.lpass', '.kde/share/apps/kwallet', '.kde4/share/apps/kwallet'],
  ...['.aws', '.azure', '.oci', '.aliyun', '.bluemix', '.s3cfg', '.boto', '.databrickscfg', '.snowflake', '.snowsql'],
  ...['.fly/config.yml', '.railway', '.supabase', '.wrangler', '.pulumi/credentials.json'],
  ...['.cloudflared', '.ngrok2', '.ossutilconfig', '.tccli', '.saml2aws', '.awsvault'],
  '.terraform.d/credentials.tfrc.json',
  ...['.mozilla', '.thunderbird', '.librewolf', '.waterfox', '.floorp', '.zen'],
  ...['snap/firefox', 'snap/chromium', 'snap/brave', 'snap/opera', 'snap/thunderbird', 'snap/bitwarden'],
]

/**
 * These are looked for in `~/.config` and in the folder that XDG_CONFIG_HOME names.
 */
const inSettings = [
  ...['git/credentials', 'gh', 'hub', 'glab-cli', 'tea', 'github-copilot'],
  ...['gopass', 'keepassxc', 'KeePass', 'Bitwarden', 'Bitwarden CLI', '1Password', 'op', 'lpass', 'Proton Pass'],
  ...['age', 'sops', 'gcloud', 'doctl', 'hcloud', 'scw', 'linode-cli', 'netlify', '.wrangler', 'rclone', 'stripe'],
  ...['ngrok', 'cloudflared', 'configstore/firebase-tools.json'],
  ...['google-chrome', 'google-chrome-beta', 'google-chrome-unstable', 'chromium', 'BraveSoftware', 'vivaldi'],
  ...['microsoft-edge', 'microsoft-edge-beta', 'microsoft-edge-dev', 'opera', 'mozilla', 'librewolf', 'falkon'],
  ...['yandex-browser', 'thorium', 'evolution'],
]

/**
 * The same for `~/.local/share` and XDG_DATA_HOME.
 */
const inData = [
  ...['keyrings', 'kwalletd', 'gnupg', 'password-store', 'gopass', 'lpass', 'Enpass', 'com.vercel.cli'],
  ...['epiphany', 'qutebrowser', 'torbrowser', 'evolution'],
]

/** Applications that come in a box of their own have everything there. */
const inBoxes = [
  ...['org.mozilla.firefox', 'org.mozilla.Thunderbird', 'com.google.Chrome', 'org.chromium.Chromium'],
  ...['com.brave.Browser', 'com.microsoft.Edge', 'com.vivaldi.Vivaldi', 'com.opera.Opera', 'app.zen_browser.zen'],
  ...['io.gitlab.librewolf-community', 'org.gnome.Epiphany', 'com.bitwarden.desktop', 'org.keepassxc.KeePassXC'],
]

/** By these people say that something lies elsewhere. */
const variables = [
  ...['GNUPGHOME', 'PASSWORD_STORE_DIR', 'GH_CONFIG_DIR', 'GLAB_CONFIG_DIR', 'CLOUDSDK_CONFIG', 'AZURE_CONFIG_DIR'],
  ...['AWS_SHARED_CREDENTIALS_FILE', 'AWS_CONFIG_FILE'],
]

/**
 * Names from the lists come back only if their first part is there now, so a folder made later
 * needs another call. A path can come twice, as when XDG_CONFIG_HOME is `~/.config` itself.
 */
export function keyPlaces(home: string, environment: Record<string, string | undefined>): string[] {
  // Reads each folder once and compares names, instead of asking the disk for every name. An unset
  // or empty folder gives nothing.
  const below = (folders: readonly (string | undefined)[], names: readonly string[]) =>
    folders.flatMap((folder) => {
      // Each command asks, and most people have few of them.
      const there = folder ? namesIn(folder) : []
      return names.filter((name) => there.includes(name.split('/', 1)[0]!)).map((name) => join(folder!, name))
    })
  const settings = [join(home, '.config'), environment.XDG_CONFIG_HOME]
  // Git can keep sign-ins in a file of any name: `helper = store --file ~/.mine` gives `~/.mine`.
  // Without `--file` nothing is found here, and the lists above have git's usual places.
  const ofGit = [join(home, '.gitconfig'), ...below(settings, ['git/config'])].flatMap((path) =>
    Array.from(read(path).matchAll(/^\s*helper\s*=.*\bstore\b.*--file[= ]["']?([^\s"'\\]+)/gim), ([, file]) => file!),
  )
  // Unlike the names in the lists, these count without a look at the disk. Below, `~/.mine` and
  // `.mine` both become a path in the home folder, and an absolute path stays. With the home
  // `/home/me`, `/home` and `/home/me` are dropped, but `/home/me/keys` stays.
  const elsewhere = [...ofGit, ...variables.flatMap((name) => environment[name] || [])]
  return [
    ...below([home], inHome),
    ...below(settings, inSettings),
    ...below([join(home, '.local/share'), environment.XDG_DATA_HOME], inData),
    ...below([join(home, '.var/app')], inBoxes),
    ...elsewhere
      .map((path) => resolve(home, path.replace(/^~\//, '')))
      // With the whole home folder hidden nothing would run.
      .filter((path) => !`${home}/`.startsWith(path.replace(/\/*$/, '/'))),
  ]
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    // A folder that is missing or can't be read counts as empty, so one bad place doesn't stop the
    // search in the others.
    return []
  }
}
