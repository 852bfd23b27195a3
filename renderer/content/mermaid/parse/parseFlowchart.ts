/*
 * Reads a flowchart statement by statement into nodes, edges and subgraphs, then hands them to the
 * layout together. A chain of nodes and arrows is read by one scanner that both kinds of token
 * move along in turn. Subgraphs that are still open lie on a stack, and a node registered
 * meanwhile joins them. Names that turn out to mean a subgraph are taken from the nodes last, when
 * the whole source is known.
 */
import { layoutGraph } from '#renderer/content/mermaid/layout/layoutGraph.ts'
import type { Link, MermaidModel, Shape, Subgraph } from '#renderer/content/mermaid/model.ts'
import { type NodeRef, readArrow, readNodeRef, type Scanner, take } from './flowchartTokens.ts'
import { withoutGroups } from './groups.ts'
import { Refusal, unreadable } from './refusal.ts'
import { directionRule, ignore, type Rule, readLine, styling } from './rules.ts'
import { name, readDirection, unquoteLabel } from './source.ts'

const mostNodes = 200
const mostEdges = 500

interface FlowNode {
  id: string
  label: string
  shape: Shape
  explicit: boolean
}

/** A semicolon ends a statement, except inside quotes. */
export const splitStatements = (line: string): string[] =>
  (line.match(/(?:"(?:\\.|[^"\\])*(?:"|\\?$)|[^;"])+/g) ?? []).map((part) => part.trim()).filter(Boolean)

export function parseFlowchart(header: string, body: readonly string[]): MermaidModel {
  // `TD; A-->B` gives `TD` as the direction and `A-->B` as the first statement. A header that
  // begins with a semicolon has no direction; splitting it here would put its first statement in
  // that place.
  const [first = '', ...rest] = header.startsWith(';') ? ['', header] : splitStatements(header)
  if (!/^\w*$/.test(first)) throw unreadable(header)

  const nodes = new Map<string, FlowNode>()
  const edges: Link[] = []
  const subgraphs: Subgraph[] = []
  const open: Subgraph[] = []

  // A mention without a label keeps what is known, so `A[Start]` followed by `A --> C` is still
  // called Start. A later label replaces the earlier one. `explicit` tells `withoutGroups` that
  // the id is a node in its own right.
  const register = ({ id, label, shape }: NodeRef) => {
    const node = nodes.get(id) ?? { id, label: id, shape: 'rect', explicit: false }
    nodes.set(id, label === undefined ? node : { id, label, shape: shape ?? 'rect', explicit: true })
    // Nested subgraphs are all on the stack, so the outer ones count the node as theirs too.
    for (const { members } of open) members.add(id)
    if (nodes.size > mostNodes) throw new Refusal('Flowchart exceeds maximum node limit')
  }
  const readGroup = (scanner: Scanner): string[] => {
    const ids: string[] = []
    do {
      const ref = readNodeRef(scanner)
      if (!ref) throw unreadable(scanner.text)
      register(ref)
      ids.push(ref.id)
    } while (take(scanner, /\s*&/y))
    return ids
  }
  // `A & B --> C --> D` links A and B to C, then C to D: three edges. The loop runs until the text
  // is used up, so a rest that is no arrow refuses the diagram.
  const readChain = (scanner: Scanner) => {
    let left = readGroup(scanner)
    while (scanner.at < scanner.text.length) {
      const arrow = readArrow(scanner)
      if (!arrow) throw unreadable(scanner.text)
      const right = readGroup(scanner)
      // Checked before the edges are made, since two long `&` lists multiply.
      if (edges.length + left.length * right.length > mostEdges) {
        throw new Refusal('Flowchart exceeds maximum edge limit')
      }
      for (const from of left) for (const to of right) edges.push({ from, to, ...arrow })
      left = right
    }
  }

  const rules: Rule[] = [
    [
      /^subgraph(?: (.*))?$/i,
      (title = '') => {
        const group = { ...readTitle(title), members: new Set<string>() }
        subgraphs.push(group)
        open.push(group)
      },
    ],
    [/^end$/i, () => void open.pop()],
    styling,
    // The header's holds for all of it.
    directionRule(ignore),
    [/^(.*)$/, (text = '') => readChain({ text, at: 0 })],
  ]
  for (const statement of [...rest, ...body].flatMap(splitStatements)) readLine(statement, rules)
  if (nodes.size === 0) throw new Refusal('Empty flowchart diagram')
  const direction = readDirection(first) ?? 'TD'
  return {
    kind: 'flowchart',
    direction,
    ...layoutGraph(withoutGroups(nodes.values(), subgraphs), edges, direction, subgraphs),
  }
}

const titled = new RegExp(String.raw`^(${name}) ?\[(.*)\]$`, 'u')

/**
 * `one [First part]` has the id `one` and its own title. Without brackets the whole text serves as
 * both, so an edge can still name the group by it.
 */
function readTitle(text: string): Pick<Subgraph, 'id' | 'title'> {
  const [, id, title = ''] = titled.exec(text) ?? []
  const whole = unquoteLabel(text)
  return id ? { id, title: unquoteLabel(title) } : { id: whole, title: whole }
}
