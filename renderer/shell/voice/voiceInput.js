// Runs beside the page and gives it what the microphone hears, in pieces of 16-bit samples.
registerProcessor(
  'ridavuz-voice-input',
  class extends AudioWorkletProcessor {
    frame = new Int16Array(2048)
    filled = 0

    process([input]) {
      for (const sample of input?.[0] ?? []) {
        const value = Math.max(-1, Math.min(1, sample))
        this.frame[this.filled++] = Math.round(value * (value < 0 ? 32_768 : 32_767))
        if (this.filled < this.frame.length) continue
        const { buffer } = this.frame
        this.port.postMessage(buffer, [buffer])
        this.frame = new Int16Array(2048)
        this.filled = 0
      }
      return true
    }
  },
)
