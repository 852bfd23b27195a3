/** What several kinds of diagrams are drawn with. Lists never change, so places are keys enough. */
import type { ReactNode } from 'react'
import { plateWidth } from '#renderer/content/mermaid/layout/textSize.ts'
import type { Box, Edge, GraphNode, Point } from '#renderer/content/mermaid/model.ts'
import styles from './drawing.module.css'
import { markerUrl } from './Markers.tsx'

interface TextProps {
  x: number
  y: number
  /** Its style. */
  as: string | undefined
  /** Where `x` is; the middle, if nothing is said. */
  from?: 'start' | 'end'
  /** `y` is the middle of the letters, not the line below them. */
  isCentral?: boolean
  children: ReactNode
}

/**
 * React leaves out an attribute that is undefined, so without `isCentral` the letters stand on
 * `y`.
 */
export const Words = ({ x, y, as, from, isCentral, children }: TextProps): ReactNode => (
  <text x={x} y={y} className={as} textAnchor={from ?? 'middle'} dominantBaseline={isCentral ? 'central' : undefined}>
    {children}
  </text>
)

/**
 * Centres the whole block on `cy`: three lines around 100 begin at 84 and go on at 100 and 116.
 * Each line repeats `x`, or it would go on where the one before it ended.
 */
export const drawTextLines = (lines: readonly string[], cx: number, cy: number, as: string | undefined): ReactNode => (
  <Words x={cx} y={cy - ((lines.length - 1) * 16) / 2} as={as} isCentral>
    {lines.map((line, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change
      <tspan key={at} x={cx} dy={at === 0 ? 0 : 16}>
        {line}
      </tspan>
    ))}
  </Words>
)

export const Rect = ({ box, rx, as }: { box: Box; rx: number; as: string | undefined }): ReactNode => (
  <rect x={box.x} y={box.y} width={box.w} height={box.h} rx={rx} className={as} />
)

/**
 * Goes through the edges twice, lines first and texts after them, since SVG paints in document
 * order: in one pass, the line of a later edge could cross the label of an earlier one.
 */
export const drawEdges = (edges: readonly Edge[], prefix: string): ReactNode => (
  <g>
    {edges.map((edge, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change
      <g key={at}>
        <path
          d={edge.path}
          className={styles.edgePath}
          strokeDasharray={edge.style === 'dotted' ? '5 4' : undefined}
          strokeWidth={edge.style === 'thick' ? 2.4 : 1.5}
          markerStart={markerUrl(prefix, edge.markerStart, 'start')}
          markerEnd={markerUrl(prefix, edge.markerEnd, 'end')}
        />
      </g>
    ))}
    {edges.map((edge, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change
      <EdgeTexts key={at} edge={edge} />
    ))}
  </g>
)

function EdgeTexts({ edge }: { edge: Edge }): ReactNode {
  const { label, labelX, labelY, leftCard, leftCardPos, rightCard, rightCardPos } = edge
  // `labelSpots` keeps room for a plate of this same width and a height of 20, centred on the same
  // point. Change either only together with it, or labels may overlap again.
  const w = plateWidth(label)
  // Shown only if there is both a text and a place for it. The point's y is the line that the
  // letters stand on, so `isCentral` is left out.
  const card = (text: string | undefined, point: Point | undefined) =>
    text && point ? (
      <Words {...point} as={styles.cardLabel}>
        {text}
      </Words>
    ) : null
  return (
    <>
      {label && (
        <>
          <Rect box={{ x: labelX - w / 2, y: labelY - 10, w, h: 20 }} rx={5} as={styles.edgeLabelBg} />
          <Words x={labelX} y={labelY} as={styles.edgeLabel} isCentral>
            {label}
          </Words>
        </>
      )}
      {card(leftCard, leftCardPos)}
      {card(rightCard, rightCardPos)}
    </>
  )
}

/**
 * Draws the outline alone, without the label. `start` and `end` have fixed sizes and take just the
 * centre from the box; the other shapes fill their box, so edges that end at its border meet them.
 */
export function drawNodeShape(node: GraphNode): ReactNode {
  const { shape, x, y, w, h } = node
  const [cx, cy] = [x + w / 2, y + h / 2]
  switch (shape) {
    case 'start':
      return <circle cx={cx} cy={cy} r={8} className={styles.startNode} />
    case 'end':
      return (
        <>
          <circle cx={cx} cy={cy} r={10} className={styles.endOuter} />
          <circle cx={cx} cy={cy} r={5.5} className={styles.endInner} />
        </>
      )
    case 'diamond':
      return <polygon points={`${cx},${y} ${x + w},${cy} ${cx},${y + h} ${x},${cy}`} className={styles.nodeDecision} />
    case 'hexagon': {
      // The slanted ends take 14 on each side: in a box from 0 to 100, the upper and lower sides
      // run from 14 to 86, and the tips touch 0 and 100.
      const [left, right] = [x + 14, x + w - 14]
      const points = `${left},${y} ${right},${y} ${x + w},${cy} ${right},${y + h} ${left},${y + h} ${x},${cy}`
      return <polygon points={points} className={styles.nodeShape} />
    }
    case 'circle':
      return <ellipse cx={cx} cy={cy} rx={w / 2} ry={h / 2} className={styles.nodeShape} />
    case 'cylinder': {
      // The arcs are 8 high, so they start 8 inside the box and just reach its border. In a box
      // from 0 to 60, the sides run from 8 to 52 and the arcs touch 0 and 60.
      const [top, bottom, rim] = [y + 8, y + h - 8, `${w / 2} 8 0 0`]
      // Sweep flag 1 bends the upper arc up and, drawn from right to left, the lower one down. The
      // accent line below uses 0 to bend down, which makes the front of the rim.
      const outline = `M ${x} ${top} A ${rim} 1 ${x + w} ${top} L ${x + w} ${bottom} A ${rim} 1 ${x} ${bottom} Z`
      return (
        <>
          <path d={outline} className={styles.nodeShape} />
          <path d={`M ${x} ${top} A ${rim} 0 ${x + w} ${top}`} className={styles.nodeAccentLine} />
        </>
      )
    }
    case 'subroutine':
      return (
        <>
          <Rect box={node} rx={6} as={styles.nodeShape} />
          <path d={`M ${x + 8} ${y} v ${h} M ${x + w - 8} ${y} v ${h}`} className={styles.nodeAccentLine} />
        </>
      )
    case 'note':
      return <Rect box={node} rx={6} as={styles.noteBox} />
    default:
      // A shape without a case of its own needs its radius in this table. A stadium 44 high gets
      // 22, which makes half circles of its ends.
      return <Rect box={node} rx={{ stadium: Math.round(h / 2), round: 10, rect: 6 }[shape]} as={styles.nodeShape} />
  }
}
