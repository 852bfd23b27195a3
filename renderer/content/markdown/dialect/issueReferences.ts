/*
 * Cuts a text around the issue references that `parseGitHubRef` accepts and wraps words and links
 * in one span, so that the caller still gets a single node.
 */
import type { MarkdownNode } from '#renderer/content/markdown/nodes.ts'
import { parseGitHubRef } from '#renderer/foundation/page/gitHubRef.ts'

const reference = /(?<![\w./@-])([A-Za-z0-9][A-Za-z0-9-]{0,38}\/[\w.-]{1,100})#([1-9]\d*)(?![\w/-])/g

/** Makes a link of each "owner/repository#12". A text without one comes back as it is. */
export function linkIssueReferences(text: string): MarkdownNode {
  if (!text.includes('#')) return text
  const children: MarkdownNode[] = []
  let from = 0
  for (const { 0: label, 1: repo, 2: number, index } of text.matchAll(reference)) {
    const issue = parseGitHubRef(`https://github.com/${repo}/issues/${number}`)
    // `from` stays put here, so a refused reference goes out as plain text with the next slice.
    if (!issue) continue
    children.push(text.slice(from, index), { tag: 'a', href: issue.url, label, children: [label] })
    from = index + label.length
  }
  return children.length > 0 ? { tag: 'span', children: [...children, text.slice(from)] } : text
}
