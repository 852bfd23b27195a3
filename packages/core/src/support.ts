/** Where people write to when they need help. A build that names nobody keeps this address, which no mail can reach. */
export const supportAddress = 'support@ridavuz.invalid'

export const hasSupport = !supportAddress.endsWith('.invalid')
