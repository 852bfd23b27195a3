/** Windows on a shell in memory, and a real Engine beside them. */
import { randomBytes } from 'node:crypto'
import type { PluginUiMount, PreparedPluginUi } from '#core/plugins/records.ts'
import type { PluginSlot } from '#core/plugins/slots.ts'
import { pluginHostUrl } from '#core/plugins/urls.ts'
import { createFakeShell } from '#desktop/fake/fakeShell.ts'
import { createPluginUis } from '#main/plugins/plugins.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { plugin, startPluginEngine } from './engine.ts'

export type World = Awaited<ReturnType<typeof createWorld>>

/**
 * The returned `account` and `network` are the very objects the plugin code reads, so a test sets
 * `account.person` or `network.fetch` and the next call sees the change, without a new world.
 */
export async function createWorld() {
  const shell = createFakeShell()
  const engine = await startPluginEngine()
  const problems: string[] = []
  /** Who is signed in; undefined while nobody can tell. */
  const account = { person: 'person-1' as string | null | undefined }
  // Kept in an object because `fetch` is looked up on it at each request; a plain variable handed
  // over once couldn't be replaced by a test later.
  const network = { fetch }
  const plugins = createPluginUis({
    clock: shell.clock,
    fetch: (...given) => network.fetch(...given),
    random: randomBytes,
    engines: { accountEngineFor: ({ engine }) => engine },
    account: {
      // Null and undefined both come out as null here. Only `isAccountKnown` tells them apart:
      // null is a known absence of a person, undefined means it can't be told yet.
      accountIdOf: () => account.person ?? null,
      isAccountKnown: () => account.person !== undefined,
    },
    services: { noteProblem: (_, detail) => void problems.push(detail) },
  })
  shell.network.filter(plugins.answerGrantRequest)
  const { handlers } = plugins

  async function openWindow() {
    const window = await shell.openWindow()
    // Just these two fields are filled; the cast hides that others of the context are undefined.
    return { window, engine: engine.supervisor } as WindowContext
  }

  const prepare = (window: WindowContext, slot: PluginSlot = 'workpane.panel', bmhSlot?: string) =>
    handlers['vl:plugin-ui-prepare'](window, plugin, slot, bmhSlot)

  // `more` is spread last, so a test can open a frame whose name or address doesn't fit its mount.
  const openFrame = (window: WindowContext, mount: PluginUiMount, more: { name?: string; url?: string } = {}) =>
    shell.pageOf(window.window).openFrame({
      name: `vl-plugin-${mount.id}`,
      url: pluginHostUrl(mount, 'app://ridavuz/index.html'),
      ...more,
    })

  /** An interface on the screen. */
  async function show(window: WindowContext, more: object = {}) {
    engine.files['/ui'] = engine.describe('workpane.panel', more)
    // The kind isn't checked: any answer without a mount fails at the next step, when its id is
    // read.
    const { mount } = (await prepare(window)) as Extract<PreparedPluginUi, { kind: 'ready' }>
    const frame = await openFrame(window, mount)
    // Binding comes after the frame is open. When it is refused, the problem noted last becomes
    // the message of the error.
    if (!handlers['vl:plugin-ui-bind'](window, mount.id)) throw new Error(problems.at(-1))
    return { ...frame, id: mount.id, mount }
  }

  return {
    ...{ shell, clock: shell.clock, network, engine, problems, account, plugins, handlers },
    ...{ openWindow, prepare, openFrame, show },
    /** The grants of which a page has heard that they are gone. */
    retired: (window: WindowContext) => shell.pageOf(window.window).pushed('vl:plugin-ui-retired').flat(),
  }
}
