/** Before a row of a popup goes: the focus moves to the next one that has a control, else to one before, else to the popup. */
export function focusNextRow(row: HTMLElement): void {
  const rows = [...(row.parentElement?.children ?? [])]
  const at = rows.indexOf(row)
  const controls = [...rows.slice(at + 1), ...rows.slice(0, at).reverse()].flatMap(
    (other) => other.querySelector<HTMLElement>('button:enabled') ?? [],
  )
  const next = controls[0] ?? row.closest<HTMLElement>('[role="dialog"]')
  next?.focus()
}
