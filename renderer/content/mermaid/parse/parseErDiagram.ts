/*
 * Turns the lines of an ER diagram into entities and relationships with coordinates. Outside
 * braces a line names an entity or relates two of them; inside, it adds an attribute to the entity
 * held in `open`. When the lines are read, the entities are counted, measured by their rows and
 * laid out from left to right.
 */
import { layoutGraph } from '#renderer/content/mermaid/layout/layoutGraph.ts'
import { inOneLine, textLength } from '#renderer/content/mermaid/layout/textSize.ts'
import type { Entity, Link, MermaidModel } from '#renderer/content/mermaid/model.ts'
import { Refusal } from './refusal.ts'
import { directionRule, ignore, type Rule, readLine, styling } from './rules.ts'
import { letter, unquoteLabel } from './source.ts'

const mostEntities = 200
const headerH = 30

const entityName = `((?:${letter}|-)+)`
const cardinality = String.raw`(\|\||\|o|o\||\}\||\|\{|\}o|o\{)`
const pattern = (text: string) => new RegExp(`^${text}$`, 'u')

/** How many there may be at that end of a relationship. */
export function erCardinality(sign: string): string {
  if (sign === '||') return '1'
  // The sign is read without regard to its side: `o{` and `}o` both give `0..*`, `|{` and `}|`
  // give `1..*`. With `||` gone, a sign without a brace has an `o`, hence the plain `0..1`.
  const least = sign.includes('o') ? '0' : '1'
  return /[{}]/.test(sign) ? `${least}..*` : '0..1'
}

export function parseErDiagram(_header: string, body: readonly string[]): MermaidModel {
  const entities = new Map<string, Entity>()
  const links: Link[] = []
  let open = null as Entity | null

  // Finds or creates, so an entity may be related first and get its attributes later, or never
  // have a line of its own.
  const declare = (id: string): Entity => {
    const known = entities.get(id) ?? { id, name: id, attributes: [] }
    entities.set(id, known)
    return known
  }

  const rules: Rule[] = [
    // These always run from left to right.
    directionRule(ignore),
    [
      pattern(String.raw`${entityName}(?: ?(\{) ?(\})?)?`),
      (id = '', opens, closes) => {
        const declared = declare(id)
        // `A {}` has no body to read, so `open` stays as it is.
        if (opens && !closes) open = declared
      },
    ],
    [
      pattern(String.raw`${entityName} ${cardinality}(--|\.\.)${cardinality} ${entityName} ?: ?(.*)`),
      (from = '', left = '', line, right = '', to = '', label = '') => {
        // `CUSTOMER ||--o{ ORDER : places` declares both entities and makes a solid link with the
        // cards `1` and `0..*`. The markers stay `none`, because the cards carry the meaning.
        declare(from)
        declare(to)
        links.push({
          ...{ from, to, label: inOneLine(unquoteLabel(label)), style: line === '..' ? 'dotted' : 'solid' },
          ...{ markerStart: 'none', markerEnd: 'none' },
          ...{ leftCard: erCardinality(left), rightCard: erCardinality(right) },
        })
      },
    ],
    styling,
  ]
  // The array is the entity's own, so what is pushed here shows up in the map. Keys are brought
  // into one form: `pk, fk` becomes `PK,FK`.
  const inside = ({ attributes }: Entity): Rule[] => [
    [/^\}$/, () => void (open = null)],
    [
      /^(\S+) ([^\s"]+)(?: ((?:PK|FK|UK)(?: ?, ?(?:PK|FK|UK))*))?( "[^"]*")?$/i,
      (type = '', name, key = '', comment) =>
        void attributes.push({ type, name: `${name}${comment}`, key: key.toUpperCase().replaceAll(' ', '') }),
    ],
  ]
  for (const line of body) readLine(line, open ? inside(open) : rules)
  if (entities.size === 0) throw new Refusal('Empty ER diagram')
  // Exactly 200 entities still pass. The check stands before measuring and layout, so a larger
  // diagram costs no more than its reading.
  if (entities.size > mostEntities) throw new Refusal('ER diagram exceeds maximum entity limit')

  const sized = [...entities.values()].map(measureEntity)
  const { width, height, nodes, edges } = layoutGraph(sized, links, 'LR')
  // The layout's nodes are matched to the entities by index, so the order must not change in
  // between.
  const boxes = sized.map((box, at) => ({ ...box, x: nodes[at]!.x, y: nodes[at]!.y }))
  return { kind: 'er', width, height, entities: boxes, edges }
}

function measureEntity(entity: Entity) {
  const { name, attributes } = entity
  // A row needs its type, its name and 3 for the gap, plus the key and 3 more if there is one.
  // Lengths of 6 and 4 with the key `PK` make 18, so a width of 162 if no row or name is longer.
  const letters = attributes.map(
    (each) => textLength(each.type) + textLength(each.name) + 3 + (each.key ? each.key.length + 3 : 0),
  )
  const w = Math.max(136, Math.ceil(Math.max(textLength(name) + 2, ...letters) * 7.4 + 28))
  const h = headerH + (attributes.length > 0 ? attributes.length * 20 + 10 : 8)
  return { ...entity, label: name, shape: 'rect' as const, headerH, w, h }
}
