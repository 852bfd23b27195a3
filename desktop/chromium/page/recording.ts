/** What pages record goes through here: the browser would let all of them once one may. */
export function guardRecording(mayRecord: (wish: { audio: boolean; video: boolean }) => Promise<unknown>) {
  // These ways lead past whoever is asked below.
  for (const name of ['getUserMedia', 'webkitGetUserMedia']) Reflect.deleteProperty(Navigator.prototype, name)
  for (const name of ['SpeechRecognition', 'webkitSpeechRecognition']) Reflect.deleteProperty(globalThis, name)
  const found = Object.getOwnPropertyDescriptor(globalThis.MediaDevices?.prototype ?? {}, 'getUserMedia')
  if (!found) return
  const record = found.value as MediaDevices['getUserMedia']
  async function getUserMedia(this: MediaDevices, wish: MediaStreamConstraints = {}) {
    const may = await mayRecord({ audio: !!wish.audio, video: !!wish.video }).catch(() => false)
    if (may !== true) throw new DOMException('Permission denied', 'NotAllowedError')
    return record.call(this, wish)
  }
  Object.defineProperty(MediaDevices.prototype, 'getUserMedia', { ...found, value: getUserMedia, writable: false })
}
