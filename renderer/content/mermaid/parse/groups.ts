import type { Subgraph } from '#renderer/content/mermaid/model.ts'

/** An edge may lead to a whole group. Then its name stands for the box around it, not for a node of its own. */
export function withoutGroups<Node extends { id: string; explicit: boolean }>(
  nodes: Iterable<Node>,
  groups: readonly Subgraph[],
): Node[] {
  const all = [...nodes]
  const mentioned = new Set(all.filter(({ explicit }) => !explicit).map(({ id }) => id))
  const named = groups.filter(({ id }) => mentioned.has(id))
  const names = new Set(named.map(({ id }) => id))
  const boxes = new Set(
    named.filter(({ members }) => [...members].some((member) => !names.has(member))).map(({ id }) => id),
  )
  for (const { members } of groups) for (const id of boxes) members.delete(id)
  return all.filter(({ id }) => !boxes.has(id))
}
