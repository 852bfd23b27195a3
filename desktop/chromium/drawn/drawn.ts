/**
 * What the shell draws itself, because browsers have nothing like it: message boxes, choosers of files and folders, the
 * application menu.
 *
 *   ownDialog.ts  a small window over its owner, which waits        page/  the code that runs in the browser:
 *   messages.ts   message boxes                                            documents, and the layer for menus and veils
 *   choosers.ts   folder, file and save dialogs, on folders.ts
 *   layer.ts      what is drawn over an application page
 *   menus.ts      the application menu and menus at a point, on menuItems.ts
 */
import type { Inside } from '#desktop/chromium/inside.ts'
import type { Dialogs } from '#desktop/shell.ts'
import { createChoosers } from './choosers.ts'
import { createLayers } from './layer.ts'
import { createMenus } from './menus.ts'
import { createMessages } from './messages.ts'
import type { DrawnNeeds } from './needs.ts'
import { createOwnDialogs } from './ownDialog.ts'

export function createDrawn(inside: Inside, needs: DrawnNeeds) {
  const layers = createLayers(inside, needs.documents)
  const own = createOwnDialogs(inside, needs, layers)
  const dialogs: Dialogs = { message: createMessages(own), ...createChoosers(own, needs) }
  const { menus, runShellKey } = createMenus(inside, needs, layers, (on, text, detail) =>
    dialogs.message(on, { kind: 'info', message: text, detail, buttons: [] }),
  )
  inside.onShellKey(runShellKey)
  return { dialogs, menus, runShellKey }
}
