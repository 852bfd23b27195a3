/**
 * What runs behind the fence of a screen: a window manager, a bus of its own, and whatever the agent opens. None of them
 * may lead outside. So the desktop has no menu, and the bus starts nothing for anybody.
 */
import { wordReader } from '#core/x11/words.ts'

const session = '/tmp/session'

const windowManager = `<openbox_config xmlns="http://openbox.org/3.4/rc">
<theme><titleLayout>LMC</titleLayout></theme><desktops><number>1</number></desktops>
<keyboard><keybind key="A-Tab"><action name="NextWindow"/></keybind><keybind key="A-F4"><action name="Close"/></keybind></keyboard>
<mouse>
<context name="Titlebar"><mousebind button="Left" action="Press"><action name="Focus"/><action name="Raise"/></mousebind>
<mousebind button="Left" action="Drag"><action name="Move"/></mousebind>
<mousebind button="Left" action="DoubleClick"><action name="ToggleMaximize"/></mousebind></context>
${['Left', 'Middle', 'Right']
  .map(
    (button) =>
      `<context name="Client"><mousebind button="${button}" action="Press"><action name="Focus"/><action name="Raise"/></mousebind></context>`,
  )
  .join('\n')}
<context name="Maximize"><mousebind button="Left" action="Click"><action name="ToggleMaximize"/></mousebind></context>
<context name="Close"><mousebind button="Left" action="Click"><action name="Close"/></mousebind></context>
</mouse>
<applications><application class="*" type="normal"><decor>no</decor><maximized>yes</maximized></application></applications>
</openbox_config>`

const bus = `<busconfig><type>session</type><listen>unix:path=${session}/bus</listen><auth>EXTERNAL</auth>
<policy context="default"><allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy></busconfig>`

/**
 * Browsers must tell what stands in their pages, ask no keyring outside, and as root do without a fence of their own
 * inside of ours.
 */
const browsers = 'chromium chromium-browser google-chrome google-chrome-stable microsoft-edge brave-browser'
const browserFlags =
  '--password-store=basic --force-renderer-accessibility --no-first-run --no-default-browser-check --disable-gpu'
const asRoot = '--no-sandbox --test-type'

export const quoted = (word: string) => `'${word.replaceAll("'", "'\\''")}'`

const file = (name: string, text: string) => `printf %s ${quoted(text)} >${session}/${name}`

/** For the system's own Python: what a person has installed beside it lacks the words. */
const readWords = `/usr/bin/python3 ${session}/words.py`

/** The first that the shell in there reads. What it prints itself is for us, so programs print elsewhere. */
export function beginning({ display, cookies, isRoot }: { display: string; cookies: Uint8Array; isRoot: boolean }) {
  const signs = [...cookies].map((one) => `\\${one.toString(8).padStart(3, '0')}`).join('')
  const apart = '</dev/null >/dev/null 2>&1 &'
  return `unset XDG_CONFIG_HOME XDG_DATA_HOME XDG_STATE_HOME WAYLAND_DISPLAY
export HOME=/tmp/home DISPLAY=${display} XAUTHORITY=${session}/cookie DBUS_SESSION_BUS_ADDRESS=unix:path=${session}/bus
export ACCESSIBILITY_ENABLED=1 QT_LINUX_ACCESSIBILITY_ALWAYS_ON=1 GDK_BACKEND=x11 QT_QPA_PLATFORM=xcb
mkdir -p "$HOME"
printf '${signs}' >$XAUTHORITY
mkdir ${session}/bin
for name in ${browsers}; do
real=$(command -v $name) || continue
printf '#!/bin/sh\nexec "%s" ${browserFlags}${isRoot ? ` ${asRoot}` : ''} "$@"\n' "$real" >${session}/bin/$name
chmod +x ${session}/bin/$name
done
export PATH=${session}/bin:$PATH
${file('windows.xml', windowManager)}
${file('bus.conf', bus)}
${file('words.py', wordReader)}
dbus-daemon --config-file=${session}/bus.conf --nofork ${apart}
openbox --sm-disable --config-file ${session}/windows.xml ${apart}
until_so() { tries=0; until "$@" || [ $((tries += 1)) -gt 200 ]; do sleep 0.1; done; }
until_so [ -S ${session}/bus ]
for one in /usr/libexec/at-spi-bus-launcher /usr/lib/at-spi-bus-launcher /usr/lib/at-spi2-core/at-spi-bus-launcher; do
[ -x $one ] || continue
$one --launch-immediately ${apart}
# A program that begins before all of this answers says nothing of its windows for as long as it runs.
until_so dbus-send --session --print-reply --dest=org.a11y.Bus /org/a11y/bus org.a11y.Bus.GetAddress >/dev/null 2>&1
${readWords} 0 </dev/null >/dev/null 2>&1
break
done
`
}

/** Prints its number once it has ended, with its exit code and the first of its complaints. */
export function opening(number: number, line: string): string {
  const complaints = `${session}/complaints-${number}`
  return `{ sh -c ${quoted(line)} </dev/null >/dev/null 2>${complaints}
printf '%s\\n' "${number} $? $(head -c 600 ${complaints} | tr '\\n' ' ')"; rm -f ${complaints}; } &
`
}

export const reading = (number: number) => `{ ${readWords} ${number} 2>/dev/null || echo '${number} '; } </dev/null &\n`
