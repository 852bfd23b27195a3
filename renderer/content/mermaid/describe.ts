/** A diagram in words, for who can't see it: what there is, and what leads where. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { messageText } from './layout/layoutSequence.ts'
import type { Edge, MermaidModel, Shape } from './model.ts'

/**
 * Gives one text for each list item, in the order of the model. Boxes and unconnected nodes come
 * before the links.
 */
export function describeDiagram(model: MermaidModel): string[] {
  switch (model.kind) {
    case 'sequence': {
      // Events refer to participants by id. The lookups below rely on each sender and receiver
      // being among the participants.
      const names = new Map(model.participants.map(({ id, label }) => [id, label]))
      const events = model.events.map((event) =>
        event.kind === 'note' ? event.text : link(names.get(event.from)!, names.get(event.to)!, messageText(event)),
      )
      return [[...names.values()].join(', '), ...events]
    }
    // Classes and entities hand an empty map to links, so the ends of their edges are called by
    // their ids.
    case 'class':
      return [
        ...model.classes.map(({ name, stereotype, fields, methods }) =>
          listed(stereotype ? `${name} (${stereotype})` : name, [...fields, ...methods]),
        ),
        ...links(model.edges, new Map()),
      ]
    case 'er':
      return [
        ...model.entities.map(({ name, attributes }) =>
          listed(
            name,
            attributes.map((each) => `${each.type} ${each.name} ${each.key}`.trim()),
          ),
        ),
        ...links(model.edges, new Map()),
      ]
    case 'xychart': {
      const { title, series, categories } = model
      // One text for each series, pairing values and categories by position, such as "Jan: 5, Feb:
      // 7".
      const values = series.map(({ values }) => values.map((value, at) => `${categories[at]}: ${value}`).join(', '))
      return title ? [title, ...values] : values
    }
    default: {
      const { nodes, subgraphs, edges } = model
      // Nodes come after subgraphs, so a node's name wins where both have the same id. A node
      // without text goes by its id.
      const names = new Map([
        ...subgraphs.map(({ id, title }) => [id, title] as const),
        ...nodes.map(({ id, lines, shape }) => [id, nameOf(shape, lines) || id] as const),
      ])
      // A node is listed by itself only if no edge touches it: with A-->B and a lone C, the list
      // begins with C.
      const connected = new Set(edges.flatMap(({ from, to }) => [from, to]))
      const alone = nodes.filter(({ id }) => !connected.has(id)).map(({ id }) => names.get(id)!)
      return [...alone, ...links(edges, names)]
    }
  }
}

const nameOf = (shape: Shape, lines: readonly string[]): string =>
  shape === 'start' || shape === 'end' ? translate(`markdown.mermaid.${shape}`) : lines.join(' ')

const listed = (name: string, parts: readonly string[]): string =>
  parts.length > 0 ? `${name}: ${parts.join(', ')}` : name

/**
 * An edge with a marker only at its start is told backwards, so that the sentence follows the
 * arrow: from A to B with the head at A, it reads as B to A. Each count stays with its own end.
 */
function links(edges: readonly Edge[], names: ReadonlyMap<string, string>): string[] {
  const end = (id: string, count: string | undefined) => `${names.get(id) ?? id}${count ? ` (${count})` : ''}`
  return edges.map(({ from, to, label, leftCard, rightCard, markerStart, markerEnd }) => {
    const [source, target] = [end(from, leftCard), end(to, rightCard)]
    return markerStart !== 'none' && markerEnd === 'none' ? link(target, source, label) : link(source, target, label)
  })
}

const link = (from: string, to: string, label: string): string =>
  label
    ? translate('markdown.mermaid.link_labelled', { from, to, label })
    : translate('markdown.mermaid.link', { from, to })
