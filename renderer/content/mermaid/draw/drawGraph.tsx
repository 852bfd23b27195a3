import type { ReactNode } from 'react'
import type { GraphLayout } from '#renderer/content/mermaid/model.ts'
import styles from './drawing.module.css'
import { drawEdges, drawNodeShape, drawTextLines, Rect, Words } from './pieces.tsx'

/** A flowchart or the states of something. */
export const drawGraph = ({ nodes, edges, subgraphs }: GraphLayout, prefix: string): ReactNode => (
  <>
    {subgraphs.map((group, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change
      <Rect key={at} box={group} rx={10} as={styles.subgraph} />
    ))}
    {/* No box hides the title of another one. */}
    {subgraphs.map((group, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change
      <Words key={at} x={group.x + 12} y={group.y + 19} as={styles.subgraphTitle} from="start">
        {group.title}
      </Words>
    ))}
    {drawEdges(edges, prefix)}
    {nodes.map((node) => (
      <g key={node.id}>
        {drawNodeShape(node)}
        {node.lines.length > 0 && drawTextLines(node.lines, node.x + node.w / 2, node.y + node.h / 2, styles.nodeText)}
      </g>
    ))}
  </>
)
