/** The first line that says something. */
export const firstLine = (text: string | null | undefined): string =>
  (text ?? '')
    .split('\n')
    .find((line) => line.trim())
    ?.trim() ?? ''
