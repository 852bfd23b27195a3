/**
 * A line is a connection to an Engine on which one and the same GET is asked again and again, for half the processor
 * time of a request. An answer with this header offers one; the same request with `upgrade` and this name opens it.
 * From then on each `askAgain` gets one line of text: the status, a space, the JSON.
 */
export const lineName = 'ridavuz-line'

export const askAgain = '?'
