export interface Who {
  name: string
  /** What a specialist is there for. */
  purpose?: string
  soul: string
  /** What holds in this conversation alone. */
  own?: string | undefined
}

/** What the agent is told of itself, behind what every agent is told. */
export const wordsFor = ({ name, purpose = '', soul, own = '' }: Who): string =>
  [
    `Who you are\nYour name is ${name}.${purpose && ` You are there for this: ${purpose}`}`,
    soul.trim() && `How the person wants you to be and to work\n${soul.trim()}`,
    own.trim() && `What holds in this conversation\n${own.trim()}`,
  ]
    .filter(Boolean)
    .join('\n\n')
