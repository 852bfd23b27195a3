import { mark, redactCredentials } from './credentials.ts'

/** An address as it may be seen. Some services tell people apart by a key in its path alone. */
export const maskedAddress = (address: string): string =>
  redactCredentials(address).replace(/:\/\/\S+/g, (place) =>
    place.replace(/(?<=[^/]\/)[\w.~=%-]{16,}(?=[/?#]|$)/g, (part) => (isKey(part) ? mark : part)),
  )

/** Letters and digits change places much more often than in anything that has a name. */
function isKey(part: string): boolean {
  const letters = part.replace(/[^A-Za-z\d]/g, '')
  const changes = letters.match(/[a-z](?=[A-Z\d])|[A-Z](?=[a-z\d])|\d(?=[A-Za-z])/g) ?? []
  return letters.length >= 16 && changes.length > letters.length / 4
}
