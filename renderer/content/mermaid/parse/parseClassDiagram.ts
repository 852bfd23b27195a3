/*
 * Turns the lines of a class diagram into boxes and links with coordinates. A line meets the
 * general rules or, while a class body is open, those of the body; both kinds write into the same
 * map of classes. Once the lines are read, the number of classes is checked, the boxes are
 * measured from their text and the layout places them.
 */
import { layoutGraph } from '#renderer/content/mermaid/layout/layoutGraph.ts'
import { inOneLine, longest, textLength } from '#renderer/content/mermaid/layout/textSize.ts'
import type { ClassBox, Direction, Link, Marker, MermaidModel } from '#renderer/content/mermaid/model.ts'
import { Refusal } from './refusal.ts'
import { directionRule, type Rule, readLine, styling } from './rules.ts'
import { letter } from './source.ts'

const mostClasses = 200

const className = `(${letter}+)`
/**
 * Anchored at both ends, so a rule takes a whole line or none of it.
 */
const pattern = (text: string) => new RegExp(`^${text}$`, 'u')
/** An "o" belongs to the operator only where it can't be part of a name. */
const operator = String.raw`(<\||[<*]|o(?=--|\.\.))?(--|\.\.)(\|>|[>*]|o(?=[ "]))?`
const card = '(?:"([^"]*)" ?)?'

const markers: Record<string, Marker> = {
  '<|': 'inherit',
  '|>': 'inherit',
  '*': 'comp',
  o: 'agg',
  '<': 'arrow',
  '>': 'arrow',
}

export function parseClassDiagram(_header: string, body: readonly string[]): MermaidModel {
  const classes = new Map<string, ClassBox>()
  const links: Link[] = []
  let direction: Direction = 'TD'
  let open = null as ClassBox | null

  // Gives back the same object for the same id, so a class can collect members from several lines.
  // The map keeps the order of first mention.
  const declare = (id: string): ClassBox => {
    const known = classes.get(id) ?? { id, name: id, stereotype: null, fields: [], methods: [] }
    classes.set(id, known)
    return known
  }
  // A parenthesis anywhere makes it a method: `+run()` goes to the methods, `+name: string` to the
  // fields.
  const addMember = ({ fields, methods }: ClassBox, text: string) =>
    void (text.includes('(') ? methods : fields).push(text)

  const rules: Rule[] = [
    directionRule((given) => void (direction = given ?? direction)),
    [
      pattern(String.raw`class ${className}(?: ?::: ?[\w-]+)?(?: ?(\{) ?(\})?)?`),
      (id = '', opens, closes) => {
        const declared = declare(id)
        // `class A {}` opens and closes on one line and must not leave the body open, or the next
        // lines would become its members.
        if (opens && !closes) open = declared
      },
    ],
    [pattern(`<<(.+)>> ?${className}`), (word = '', id = '') => void (declare(id).stereotype = word.trim())],
    [
      pattern(`${className} ?${card}${operator} ?${card}${className}(?: ?: ?(.*))?`),
      (from = '', leftCard = '', start = '', line, end = '', rightCard = '', to = '', label = '') => {
        // Both ends get a box even if no `class` line names them. `A "1" <|-- "many" B : owns`
        // gives a solid link with `inherit` at A, no marker at B, and the cards `1` and `many`.
        declare(from)
        declare(to)
        links.push({
          ...{ from, to, label: inOneLine(label), style: line === '..' ? 'dotted' : 'solid' },
          ...{ markerStart: markers[start] ?? 'none', markerEnd: markers[end] ?? 'none' },
          ...(leftCard.trim() && { leftCard: leftCard.trim() }),
          ...(rightCard.trim() && { rightCard: rightCard.trim() }),
        })
      },
    ],
    [pattern(`${className} ?: ?(.+)`), (id = '', text = '') => addMember(declare(id), text)],
    styling,
  ]
  // The last pattern would also match `}` and `<<...>>`, so it has to stay behind the other two.
  const inside = (box: ClassBox): Rule[] => [
    [/^\}$/, () => void (open = null)],
    [/^<<(.*)>>$/, (word = '') => void (box.stereotype = word.trim())],
    [/^(.*)$/, (text = '') => addMember(box, text)],
  ]
  // `open` is looked at anew for each line, since the line before may have opened or closed a
  // body.
  for (const line of body) readLine(line, open ? inside(open) : rules)
  if (classes.size === 0) throw new Refusal('Empty class diagram')
  if (classes.size > mostClasses) throw new Refusal('Class diagram exceeds maximum class limit')

  const sized = [...classes.values()].map(measureClass)
  const { width, height, nodes, edges } = layoutGraph(sized, links, direction)
  // Coordinates are matched by position, so `sized` must keep the order in which it went to the
  // layout.
  const boxes = sized.map((box, at) => ({ ...box, x: nodes[at]!.x, y: nodes[at]!.y }))
  return { kind: 'class', width, height, classes: boxes, edges }
}

/**
 * With 20 letters in the longest line, two fields, one method and no stereotype, the width is 20 *
 * 7.4 + 28 = 176 and the height 32 + 48 + 30 = 110. A box without members gets 8 below its header
 * instead.
 */
function measureClass(box: ClassBox) {
  const { name, stereotype, fields, methods } = box
  const headerH = stereotype ? 44 : 32
  const heightOf = (members: string[]) => (members.length > 0 ? members.length * 18 + 12 : 0)
  const fieldsH = heightOf(fields)
  const besideName = stereotype ? textLength(stereotype) + 4 : 0
  const letters = Math.max(textLength(name) + 2, besideName, longest(fields), longest(methods))
  const w = Math.max(132, Math.ceil(letters * 7.4 + 28))
  const h = headerH + fieldsH + heightOf(methods) + (fields.length + methods.length > 0 ? 0 : 8)
  return { ...box, label: name, shape: 'rect' as const, headerH, fieldsH, w, h }
}
