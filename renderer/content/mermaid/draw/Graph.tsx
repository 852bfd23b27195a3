import type { ReactNode } from 'react'
import type { GraphLayout } from '#renderer/content/mermaid/model.ts'
import styles from './drawing.module.css'
import { Edges, NodeShape, Rect, TextLines, Words } from './pieces.tsx'

/** A flowchart or the states of something. */
export const Graph = ({ nodes, edges, subgraphs, prefix }: GraphLayout & { prefix: string }): ReactNode => (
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
    <Edges edges={edges} prefix={prefix} />
    {nodes.map((node) => (
      <g key={node.id}>
        <NodeShape node={node} />
        {node.lines.length > 0 && (
          <TextLines lines={node.lines} cx={node.x + node.w / 2} cy={node.y + node.h / 2} as={styles.nodeText} />
        )}
      </g>
    ))}
  </>
)
