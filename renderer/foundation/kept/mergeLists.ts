interface Listed {
  id: string
}

export const hasSameIds = (one: readonly Listed[], other: readonly Listed[]): boolean =>
  one.length === other.length && one.every(({ id }, at) => id === other[at]?.id)

/**
 * Puts a list that was stored elsewhere into the one of this window. `before` is what both had in common: what is missing
 * of it was taken out on one side, and stays out. Answers the very same list when nothing is different.
 */
export function mergeLists<Item extends Listed, Saved extends Listed>(
  items: readonly Item[],
  saved: readonly Saved[],
  before: readonly Listed[],
  restored: (saved: Saved) => Item,
): readonly Item[] {
  const own = new Map(items.map((item) => [item.id, item]))
  const wasThere = (id: string) => before.some((item) => item.id === id)
  const take = (entry: Saved) => own.get(entry.id) ?? restored(entry)

  const merged = hasSameIds(items, before)
    ? saved.map(take)
    : [
        ...saved.filter(({ id }) => !own.has(id) && !wasThere(id)).map(restored),
        ...items.filter(({ id }) => !wasThere(id) || saved.some((entry) => entry.id === id)),
      ]
  return merged.length === items.length && merged.every((item, at) => item === items[at]) ? items : merged
}
