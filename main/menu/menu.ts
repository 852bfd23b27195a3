/**
 * The application menu: a place and a key for every command. Most items only give their action to a page. The menu is
 * built whole, and anew whenever a label, a key or a state in it has changed.
 */
import { MENU_COMMANDS, type MenuCommand } from '#core/keys/menuCommands.ts'
import { supportAddress } from '#core/support.ts'
import type { MenuItem, Shell, ShellWindow } from '#desktop/shell.ts'
import type { HostTextKey } from '#main/texts/english.ts'
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'
import type { RunAction } from './actions.ts'
import { createGallery, type GalleryNeeds } from './gallery.ts'

export interface ApplicationMenuNeeds extends GalleryNeeds {
  shell: Pick<Shell, 'app' | 'windows' | 'displays' | 'menus' | 'outside'>
  system: NodeJS.Platform
  /** The application's name. */
  name: string
  windowContexts: WindowContexts
  runAction: RunAction
  windows: { createAppWindow(folder?: string | null): Promise<ShellWindow> }
  services: MenuServices
  /** For tests; otherwise it is as `MENU_COMMANDS` says. */
  pagesCan?(action: MenuCommand): boolean
}

/** What others put into the menu, or do for it. */
export interface MenuServices {
  /** The person's own key for an action, or else the usual one. */
  menuAccelerator(action: string, usual?: string): string | undefined
  chooseFolderForWindow(window: WindowContext): Promise<unknown>
  /** Loads a window's page anew, once what the person wrote is stored. */
  reloadWindow(window: WindowContext): Promise<void>
  copyDiagnosticsMenuItem(): MenuItem
  updateMenuItem(): MenuItem
  floatingMenuItems(): MenuItem[]
  isFloatingWindow(window: ShellWindow): boolean
  /** The main window that the floating window speaks for. */
  followedMainWindow(): ShellWindow | null
}

type Item = Exclude<MenuItem, { kind: 'separator' }>

export type ApplicationMenu = ReturnType<typeof createApplicationMenu>

export function createApplicationMenu(needs: ApplicationMenuNeeds) {
  const { shell, system, windowContexts, runAction, windows, services, packaged, logError } = needs
  const { pagesCan = (action) => MENU_COMMANDS[action] } = needs
  const { hostTranslate } = needs.texts
  const { menuAccelerator, isFloatingWindow } = services
  const gallery = createGallery(needs)
  const mac = system === 'darwin'

  /** The window that a command without a window of its own is meant for. */
  function menuTargetWindow(): ShellWindow | null {
    const { focused } = shell.windows
    if (!focused) return shell.windows.all().find((window) => !isFloatingWindow(window)) ?? null
    return isFloatingWindow(focused) ? services.followedMainWindow() : focused
  }

  function targetContext(): WindowContext | null {
    const target = menuTargetWindow()
    return liveContexts(windowContexts).find(({ window }) => window === target) ?? null
  }

  async function sendMenuAction(action: string) {
    const context = targetContext() ?? liveContexts(windowContexts)[0]
    // A window for a new window would be one too many.
    if (!context && action === 'app.new_window') await windows.createAppWindow(null)
    else await runAction(context?.window ?? null, action)
  }

  /** An item that does something in the host itself. */
  const own = (label: HostTextKey, act: () => unknown, more: { accelerator?: string } = {}): Item => ({
    label: hostTranslate(label),
    ...more,
    async run() {
      try {
        await act()
      } catch (error) {
        logError('menu', error)
      }
    },
  })

  function command(action: MenuCommand, label: HostTextKey, usual?: string): MenuItem | null {
    if (!pagesCan(action)) return null
    return { ...own(label, () => sendMenuAction(action), { accelerator: menuAccelerator(action, usual) }), id: action }
  }

  const settingsMenuItem = () => command('app.settings', 'menu.settings', 'CmdOrCtrl+,')

  const zoom = (role: 'reset_zoom' | 'zoom_in' | 'zoom_out', label: HostTextKey, accelerator: string): Item => ({
    role,
    label: hostTranslate(label),
    accelerator,
  })

  const applicationMenu = (): MenuItem => ({
    label: needs.name,
    items: groups(
      [{ role: 'about' }],
      [settingsMenuItem()],
      [{ role: 'services' }],
      [{ role: 'hide' }, { role: 'hide_others' }, { role: 'show_all' }],
      [{ role: 'quit' }],
    ),
  })

  const fileMenu = (): MenuItem => ({
    label: hostTranslate('menu.file'),
    items: groups(
      [
        command('app.new', 'nav.new_session', 'CmdOrCtrl+N'),
        command('app.new_window', 'menu.new_window', 'CmdOrCtrl+Shift+N'),
        own('menu.open_folder', openFolder, { accelerator: menuAccelerator('app.open_folder', 'CmdOrCtrl+O') }),
      ],
      mac ? [] : [settingsMenuItem()],
      [...services.floatingMenuItems(), command('vuzez.voice', 'vuzez.voice.title')],
      [{ role: mac ? 'close' : 'quit' }],
    ),
  })

  async function openFolder() {
    const context = targetContext()
    if (context) await services.chooseFolderForWindow(context)
  }

  const developerItems = (): MenuItem[] => [
    {
      role: 'reload',
      run(window) {
        const context = liveContexts(windowContexts).find((one) => one.window === window)
        const reload = context ? services.reloadWindow(context) : window?.page.reload()
        reload?.catch((error) => logError('menu', error))
      },
    },
    { role: 'force_reload' },
    { role: 'developer_tools' },
  ]

  const viewMenu = (): MenuItem => ({
    label: hostTranslate('menu.view'),
    items: groups(packaged ? [] : developerItems(), [
      zoom('reset_zoom', 'menu.actual_size', 'CmdOrCtrl+0'),
      zoom('zoom_in', 'menu.zoom_in', 'CmdOrCtrl+Plus'),
      // On many keyboards the plus needs Shift: its key alone works too.
      { ...zoom('zoom_in', 'menu.zoom_in', 'CmdOrCtrl+='), visible: false },
      zoom('zoom_out', 'menu.zoom_out', 'CmdOrCtrl+-'),
    ]),
  })

  function goMenu(): MenuItem[] {
    const items = groups(
      [command('app.palette', 'palette.open', 'CmdOrCtrl+K')],
      [
        command('app.connect', 'models.action.open'),
        command('app.customize', 'customize.action.open'),
        command('customize.plugins', 'plugins.action.open'),
      ],
    )
    return items.length > 0 ? [{ label: hostTranslate('menu.go'), items }] : []
  }

  function helpMenu(): MenuItem {
    return {
      label: hostTranslate('help.menu'),
      items: groups(
        [command('app.shortcuts', 'actions.shortcuts', 'CmdOrCtrl+/')],
        [services.updateMenuItem()],
        [
          command('app.report_bug', 'actions.report_bug'),
          services.copyDiagnosticsMenuItem(),
          own('about.contact', () => shell.outside.openUrl(`mailto:${supportAddress}`)),
        ],
        gallery.galleryMenuItems(),
      ),
    }
  }

  const buildApplicationMenu = (): MenuItem[] => [
    ...(mac ? [applicationMenu()] : []),
    fileMenu(),
    { role: 'edit_menu' },
    viewMenu(),
    ...goMenu(),
    { role: 'window_menu' },
    helpMenu(),
  ]

  return {
    ...gallery,
    menuTargetWindow,
    sendMenuAction,
    settingsMenuItem,
    buildApplicationMenu,
    rebuildApplicationMenu() {
      if (shell.app.ready) shell.menus.setApplication(buildApplicationMenu())
    },
  }
}

/** The items of all groups, with a line between two that have any. */
function groups(...all: (MenuItem | null)[][]): MenuItem[] {
  return all
    .map((items) => items.filter((item) => item !== null))
    .filter((items) => items.length > 0)
    .flatMap((items, at) => (at === 0 ? items : [{ kind: 'separator' }, ...items]))
}
