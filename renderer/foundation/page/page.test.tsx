import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { HostState } from '#core/records/hostState.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { getLocale } from '#renderer/foundation/texts/texts.ts'
import { brandKeyFor } from './brands.ts'
import { copyText } from './copyText.ts'
import { useTextDirection } from './direction.ts'
import {
  HOST_CAN,
  HostCapabilities,
  isActionAvailable,
  isCommandSectionAvailable,
  isPaneAvailable,
  isPlaceAvailable,
  isSettingAvailable,
  setInterfaceLayout,
  useLayoutAllows,
} from './host.ts'
import { useHostState } from './hostState.ts'
import { joinClasses } from './joinClasses.ts'
import { installLanguage } from './language.ts'
import { googleRouteNote, modelDetailsFromFacts, priceText } from './modelDetails.ts'
import { findSetupCommand, normalizeSetupPackage, parseSetupCommand } from './setupCommands.ts'

vi.mock('#renderer/foundation/texts/files.ts', () => ({
  spokenLocales: ['en', 'cs', 'de', 'sv'],
  fetchTexts: () => null,
}))

beforeEach(() => localStorage.clear())

describe('what can be offered', () => {
  it('depends on the host', () => {
    const [web, engine] = ['web', 'engine'].map(HostCapabilities)
    expect(Object.values(HOST_CAN)).not.toContain(false)
    expect(HostCapabilities('toaster').can).toEqual(HOST_CAN)
    expect([web!.panes['terminal'], web!.actions['work.terminal'], web!.places['work']]).toEqual([false, false, false])
    expect([web!.settings['this_computer'], web!.actions['app.account']]).toEqual([false, true])
    expect([engine!.actions['app.account'], engine!.places['environments']]).toEqual([false, false])
    expect([engine!.can.thisComputer, engine!.places['work']]).toEqual([true, true])
  })

  it('depends on the layout that the person chose', () => {
    const available = () => [
      isActionAvailable('app.review'),
      isActionAvailable('workspace.new'),
      isPlaceAvailable('pulls'),
      isPaneAvailable('terminal'),
      isSettingAvailable('branch_prefix'),
    ]
    const always = () => [
      isActionAvailable('app.open_folder'),
      isSettingAvailable('config_files'),
      isPaneAvailable('toString'),
      isCommandSectionAvailable('unknown'),
    ]
    expect(available()).not.toContain(false)
    setInterfaceLayout('knowledge')
    expect(available()).not.toContain(true)
    expect(always()).not.toContain(false)
    expect(isActionAvailable('app.review', 'engineering')).toBe(true)
  })
})

/** Shows a component while the test runs, and answers what it says. */
function shown(element: React.ReactNode) {
  const place = document.createElement('div')
  const root = createRoot(place)
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  onTestFinished(() => {
    act(() => root.unmount())
    vi.unstubAllGlobals()
  })
  act(() => root.render(element))
  return () => place.textContent
}

const Facts = () => `${useTextDirection()} ${useLayoutAllows('terminal')}`
const Workspace = ({ api }: { api: Parameters<typeof useHostState>[0] }) => useHostState(api)?.workspace ?? 'none'

describe('a component', () => {
  it('follows the layout of all windows, and the direction of the page', async () => {
    // After the component is gone: what was asked for last is done first.
    onTestFinished(() => document.documentElement.removeAttribute('dir'))
    const says = shown(<Facts />)
    expect(says()).toBe('ltr true')
    localStorage.setItem('ridavuz.interface-layout', 'knowledge')
    act(() => void dispatchEvent(new StorageEvent('storage', { key: 'ridavuz.interface-layout' })))
    expect(says()).toBe('ltr false')
    await act(async () => {
      document.documentElement.dir = 'rtl'
    })
    expect(says()).toBe('rtl false')
  })

  const state = (stateRevision?: number): HostState => ({
    replay: false,
    engine: { state: 'ready', source: null, commit: null, version: null, message: null },
    account: { signedIn: false, person: null },
    workspace: String(stateRevision),
    updatedEngine: false,
    ...(stateRevision !== undefined && { stateRevision }),
  })

  it.each<[string, (number | undefined | 'answer')[], number | undefined, string]>([
    ['a push is newer than the answer that it has overtaken', [7, 'answer'], 5, '7'],
    ['the first one counts, whatever it is', ['answer'], undefined, 'undefined'],
    ['one without a number never replaces one with', [3, undefined, 'answer'], undefined, '3'],
    ['older pushes are late', [3, 2], 1, '3'],
    ['without numbers the last push counts', [undefined, 'answer'], undefined, 'undefined'],
  ])('knows the newest state of the host: %s', async (_, steps, answer, workspace) => {
    let push: (value: HostState) => void = () => {}
    let reply: (value: HostState) => void = () => {}
    const api = {
      onState: (listener: typeof push) => {
        push = listener
        return () => {}
      },
      state: () => new Promise<HostState>((done) => (reply = done)),
    }
    const says = shown(<Workspace api={api} />)
    await act(async () => push({ nonsense: true } as unknown as HostState))
    expect(says()).toBe('none')
    for (const step of steps) await act(async () => (step === 'answer' ? reply(state(answer)) : push(state(step))))
    expect(says()).toBe(workspace)
  })
})

describe('a command that sets up an agent', () => {
  it.each<[string, string | null]>([
    ['Run `npm i -g @openai/codex@latest` first', 'install npm i -g @openai/codex@latest'],
    ['`npm i -g @openai/codex@1.2`', null],
    ['`ls -l` or `$ claude auth login`', 'login claude auth login'],
    ['`claude login --force`', null],
    ['`GH upgrade`', 'update gh upgrade'],
    ['then npm install -g cline. Done', 'install npm install -g cline'],
    ['npm update -g opencode-ai@1.2.3, please', 'update npm update -g opencode-ai@1.2.3'],
    ['`pnpm add -g pi-acp`', 'install pnpm add -g pi-acp'],
    ['`bun update -g pi-acp`', null],
    ['`npm i -g left-pad`', null],
    ['`npm i -g cline && rm -r /`', 'install npm i -g cline'],
    ['`claude login\nrm`', null],
    ['', null],
  ])('in %j', (text, command) => {
    const found = findSetupCommand(text)
    expect(found && `${found.kind} ${found.command}`).toBe(command)
  })

  it('is short and without addresses', () => {
    expect(parseSetupCommand('npm i -g https://x')).toBeNull()
    expect(parseSetupCommand(`claude ${' '.repeat(140)}login`)).toBeNull()
    expect(['@/x', '../cline', '/cline', '@openai/codex@', 'cline@latest'].map(normalizeSetupPackage)).toEqual([
      null,
      null,
      null,
      null,
      'cline@latest',
    ])
  })
})

describe('a model', () => {
  it.each([
    [{ currency: 'USD', input: 0, output: 0 }, 'Free'],
    [{ currency: 'USD', input: 3, output: 15 }, '$3/$15'],
    [{ currency: 'EUR', input: 0.1, output: 0.404 }, '0.1/0.4 EUR'],
    [{ currency: 'USD', output: 2.5 }, '$2.5 out'],
    [{ currency: 'EUR', input: 1, output: null }, '1 EUR in'],
    [null, ''],
  ])('with the price %j', (price, text) => expect(priceText(price)).toBe(text))

  it('says what it can in one line', () => {
    const facts = {
      effective_context: { tokens: 1_048_576, source: 'catalog' },
      pricing: { currency: 'USD', input_per_million: 1, output_per_million: null },
      capabilities: { native_tool_calls: 'supported' },
    }
    expect(modelDetailsFromFacts({ facts, image_input: 'supported' })).toBe('1M · $1 in · Images · Tools')
    expect(modelDetailsFromFacts({ facts: { effective_context: { tokens: 9, source: 'fallback' } } })).toBe('')
  })

  it('of Google says when another one answers', () => {
    const note = (routeId: string | null, kind = 'google') =>
      googleRouteNote({ id: 'gemini-2.5-pro', provider: { kind, routeId } })
    expect([note(null), note('google')].every((text) => text.includes('gemini-3.8-flash'))).toBe(true)
    expect([note('other'), note(null, 'openrouter')]).toEqual(['', ''])
  })
})

it('knows a logo by id or name', () => {
  expect(brandKeyFor(undefined, '', 'OpenAI', ' OpenAI Codex (ChatGPT) ')).toBe('openaiCodex')
  expect([brandKeyFor('OpenAI'), brandKeyFor('atlassian'), brandKeyFor('constructor')]).toEqual([
    undefined,
    'atlassian',
    undefined,
  ])
})

it('speaks the chosen language, or one of the system’s', async () => {
  writePref('locale', 'cs')
  const heard: string[] = []
  const { ready, stop } = installLanguage((locale) => heard.push(locale))
  onTestFinished(stop)
  await ready
  expect([getLocale(), document.documentElement.lang]).toEqual(['cs', 'cs'])
  vi.spyOn(navigator, 'languages', 'get').mockReturnValue(['xx', 'sv-FI'])
  onTestFinished(() => void vi.restoreAllMocks())
  writePref('locale', 'de')
  writePref('locale', null)
  await expect.poll(() => [getLocale(), document.documentElement.lang]).toEqual(['sv', 'sv'])
  // Nobody has written its texts yet.
  writePref('locale', 'hi')
  await expect.poll(getLocale).toBe('en')
  expect(heard).toEqual(['cs', 'sv', 'en'])
})

it('copies when somebody presses a button, which keeps the focus', async () => {
  const button = document.createElement('button')
  document.body.append(button)
  onTestFinished(() => button.remove())
  let worked = false
  button.onclick = () => (worked = copyText('two\nlines'))
  let copied = ''
  addEventListener('copy', ({ target }) => (copied = (target as HTMLTextAreaElement).value), { once: true })
  await userEvent.click(button)
  expect([worked, copied, document.activeElement]).toEqual([true, 'two\nlines', button])
  expect(document.querySelector('textarea')).toBeNull()
})

it('joins class names', () => expect(joinClasses('a', false, undefined, '', 'b')).toBe('a b'))
