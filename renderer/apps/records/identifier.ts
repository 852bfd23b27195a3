/** "mcp_server.name" and "myTool" as words: "Mcp server name", "My tool". */
export function humanizeIdentifier(text: string): string {
  const words = text
    .replace(/[-_.:]+/g, ' ')
    .replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2')
    .trim()
  return words ? words[0]!.toUpperCase() + words.slice(1).toLowerCase() : text
}
