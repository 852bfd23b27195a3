/**
 * The parser changes its list of all that it has read at the end of each item of a nested list, and would write the whole
 * list anew for that: 200 KB of such a reply held the page up for a minute. What stands before a change stays as it is.
 */
import { EditMap } from 'micromark-util-edit-map'

EditMap.prototype.consume = function consume(events) {
  const edits = this.map.sort(([one], [other]) => one - other)
  const first = edits[0]?.[0]
  if (first === undefined) return
  const rest = events.splice(first)
  let at = 0
  const keepUntil = (end: number) => {
    for (; at < end; at++) events.push(rest[at]!)
  }
  for (const [from, removed, added] of edits) {
    keepUntil(from - first)
    for (const event of added) events.push(event)
    at += removed
  }
  keepUntil(rest.length)
  this.map.length = 0
  this.index.clear()
}
