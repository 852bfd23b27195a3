import { type MathNode, space } from './nodes.ts'

/** What stands first in it. */
const firstLeaf = (node: MathNode): MathNode => (node.children?.[0] ? firstLeaf(node.children[0]) : node)

const isFunction = (node: MathNode): boolean =>
  (node.tag === 'mi' || /^(?:msu|mund|mov)/.test(node.tag)) && /^[a-z]{2,}$/i.test(firstLeaf(node).text ?? '')

const hasOwnAir = (node: MathNode): boolean => /^(?:mo|mspace)$/.test(firstLeaf(node).tag)

/** Names of functions keep off what stands beside them: `2 sin x`, not `2sinx`. */
export function addFunctionAir(nodes: readonly MathNode[]): readonly MathNode[] {
  return nodes.flatMap((node, at) => {
    const before = nodes[at - 1]
    const isTight = before && (isFunction(before) || isFunction(node)) && !hasOwnAir(before) && !hasOwnAir(node)
    return isTight ? [space('0.167em'), node] : [node]
  })
}
