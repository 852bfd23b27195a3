import type { ReactNode } from 'react'
import type { MermaidModel } from '#renderer/content/mermaid/model.ts'
import { ClassDiagram, ErDiagram } from './Boxes.tsx'
import { Graph } from './Graph.tsx'
import { Sequence } from './Sequence.tsx'
import { XyChart } from './XyChart.tsx'

/** `prefix`: begins the ids of its markers, so that no other drawing on the page has the same. */
export function DiagramBody({ model, prefix }: { model: MermaidModel; prefix: string }): ReactNode {
  switch (model.kind) {
    case 'sequence':
      return <Sequence diagram={model} prefix={prefix} />
    case 'class':
      return <ClassDiagram {...model} prefix={prefix} />
    case 'er':
      return <ErDiagram {...model} prefix={prefix} />
    case 'xychart':
      return <XyChart chart={model} />
    default:
      return <Graph {...model} prefix={prefix} />
  }
}
