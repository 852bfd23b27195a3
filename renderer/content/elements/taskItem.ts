import { hasTag, isContent, type MarkdownNodes } from '#renderer/content/markdown/nodes.ts'

export interface TaskItem {
  checked: boolean
  /** Without the marker. */
  children: MarkdownNodes
}

function afterMarker([first, ...others]: MarkdownNodes): TaskItem | null {
  if (typeof first !== 'string' || !/^\[[ xX]\] /.test(first)) return null
  const rest = first.slice('[x] '.length)
  return { checked: first[1] !== ' ', children: rest ? [rest, ...others] : others }
}

/** What a list item holds, if it begins with a box. In a loose list that stands in a paragraph, behind a line feed. */
export function parseTaskItem(children: MarkdownNodes): TaskItem | null {
  const [first, ...others] = children.slice(Math.max(0, children.findIndex(isContent)))
  if (!hasTag(first, 'p')) return afterMarker(children)
  const task = afterMarker(first.children)
  return task && { checked: task.checked, children: [{ ...first, children: task.children }, ...others] }
}
