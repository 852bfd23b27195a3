import { createElement, memo, type ReactNode } from 'react'
import styles from './math.module.css'
import type { MathNode } from './parse/nodes.ts'
import { parseTex } from './parse/TexMathParser.ts'

export interface MathElementProps {
  latex: string
  block: boolean
}

/** A formula as MathML, which the browser sets. One that can't be drawn whole is shown as it was written. */
export const MathElement = memo(function MathElement({ latex, block }: MathElementProps): ReactNode {
  const display = block ? 'block' : 'inline'
  const tree = parseTex(latex, display)
  if (!tree) return <code data-math={display}>{latex}</code>
  return (
    <span className={block ? styles.block : styles.inline} {...{ [`data-math-${display}`]: latex }}>
      {createElement('math', { display }, drawMathNode(tree))}
    </span>
  )
})

const drawMathNode = ({ tag, text, attrs, children = [] }: MathNode): ReactNode =>
  createElement(tag, attrs ?? null, text, ...children.map(drawMathNode))
