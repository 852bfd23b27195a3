/*
 * Renders Markdown to nodes, then joins their words as plain text.
 */
import { renderMarkdown } from '#renderer/content/markdown/render.ts'
import { nodesText } from './nodesText.ts'

export const plainText = (markdown: string): string => nodesText(renderMarkdown(markdown))
