/** Which tabs show: one, or two side by side. Keys name tabs. */
export interface TerminalSplit {
  primary: string | null
  secondary: string | null
  /** Where the person is. */
  side: 'primary' | 'secondary'
}

export const noSplit: TerminalSplit = { primary: null, secondary: null, side: 'primary' }

/** With what is still there. */
export function normalizeSplit({ primary, secondary, side }: TerminalSplit, keys: readonly string[]): TerminalSplit {
  const second = secondary !== null && keys.includes(secondary) ? secondary : null
  const isThere = primary !== null && keys.includes(primary)
  const first = isThere ? primary : (keys.find((key) => key !== second) ?? keys[0] ?? null)
  return first === second || second === null
    ? { primary: first, secondary: null, side: 'primary' }
    : { primary: first, secondary: second, side }
}

export function selectTab(split: TerminalSplit, key: string): TerminalSplit {
  const { primary, secondary, side } = split
  if (secondary === null) return { primary: key, secondary: null, side: 'primary' }
  if (key === primary) return { ...split, side: 'primary' }
  if (key === secondary) return { ...split, side: 'secondary' }
  return { ...split, [side]: key }
}

export const focusedTab = ({ primary, secondary, side }: TerminalSplit): string | null =>
  side === 'secondary' && secondary !== null ? secondary : primary

export const unsplit = (split: TerminalSplit): TerminalSplit => ({
  ...noSplit,
  primary: focusedTab(split),
})

/** Another tab beside the one that shows. */
export const splitWith = ({ primary }: TerminalSplit, key: string): TerminalSplit =>
  primary === null ? { ...noSplit, primary: key } : { primary, secondary: key, side: 'secondary' }

/** A tab is closed or has become another one; whoever stays keeps its place. */
export function replaceTab({ primary, secondary, side }: TerminalSplit, key: string, by: string | null): TerminalSplit {
  const put = (one: string | null) => (one === key ? by : one)
  const [first, second] = [put(primary), put(secondary)]
  if (first === null || second === null) return { ...noSplit, primary: first ?? second }
  return { primary: first, secondary: second, side }
}
