import type { ReactNode } from 'react'
import type { MermaidModel } from '#renderer/content/mermaid/model.ts'
import { drawClassDiagram, drawErDiagram } from './drawBoxes.tsx'
import { drawGraph } from './drawGraph.tsx'
import { drawSequence } from './drawSequence.tsx'
import { drawXyChart } from './drawXyChart.tsx'

/** `prefix`: begins the ids of its markers, so that no other drawing on the page has the same. */
export function drawDiagramBody(model: MermaidModel, prefix: string): ReactNode {
  switch (model.kind) {
    case 'sequence':
      return drawSequence(model, prefix)
    case 'class':
      return drawClassDiagram(model, prefix)
    case 'er':
      return drawErDiagram(model, prefix)
    case 'xychart':
      return drawXyChart(model)
    default:
      return drawGraph(model, prefix)
  }
}
