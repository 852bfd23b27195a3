/** A text without what people leave out when they search: "GPT-4 o" is "gpt4o". */
export const compactSearchText = (text: string): string => text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '')
