import type { Link } from '#renderer/content/mermaid/model.ts'

/** How many steps each node lies behind the first ones. Whatever closes a circle counts for nothing. */
export function rankNodes(ids: readonly string[], links: readonly Pick<Link, 'from' | 'to'>[]): Map<string, number> {
  const successors = new Map<string, string[]>(ids.map((id) => [id, []]))
  for (const { from, to } of links) if (from !== to) successors.get(from)?.push(to)

  const order: string[] = []
  const reached = new Set<string>()
  const visit = (id: string) => {
    if (reached.has(id)) return
    reached.add(id)
    successors.get(id)?.forEach(visit)
    order.push(id)
  }
  // From where nothing leads, so that a circle is broken behind the place where one enters it.
  const entered = new Set(links.map(({ to }) => to))
  ids.filter((id) => !entered.has(id)).forEach(visit)
  ids.forEach(visit)
  order.reverse()

  const place = new Map(order.map((id, at) => [id, at]))
  const ranks = new Map(ids.map((id) => [id, 0]))
  for (const id of order) {
    for (const next of successors.get(id) ?? []) {
      if (place.get(next)! > place.get(id)!) ranks.set(next, Math.max(ranks.get(next)!, ranks.get(id)! + 1))
    }
  }
  return ranks
}
