/** Why a source isn't drawn. It is shown as it was written instead: a drawing never lacks a part without a word. */
export class Refusal extends Error {}

export const unreadable = (line: string): Refusal => new Refusal(`Unreadable: ${line}`)
