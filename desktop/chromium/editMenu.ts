import type { MenuItem, Page } from '#desktop/shell.ts'

type Asked = Parameters<Parameters<Page['onContextMenu']>[0]>[0]

/** The menu of a text field, as the system's own fields have one; null where there is nothing to edit or copy. */
export function editMenu({ editable, selection }: Asked): MenuItem[] | null {
  const copy: MenuItem = { role: 'copy', enabled: selection !== '' }
  if (!editable) return selection ? [copy] : null
  return [
    { role: 'undo' },
    { role: 'redo' },
    { kind: 'separator' },
    { role: 'cut', enabled: selection !== '' },
    copy,
    { role: 'paste' },
    { kind: 'separator' },
    { role: 'select_all' },
  ]
}
