/** Marks that turn the direction of the text, and those that take no room. */
const unseenMarks = /[\u061c\u200b\u200e\u200f\u202a-\u202e\u2060-\u2069\ufeff]/g

/** For commands: such marks would make one read otherwise than it runs. */
export const spelledOut = (text: string) =>
  text.replace(unseenMarks, (mark) => `<U+${mark.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}>`)
