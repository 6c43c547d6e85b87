/** The server said no, or nothing; `reply` holds what it sent beside the sentence. */
class Refusal extends Error {
  constructor(message, reply = {}, status = 0) {
    super(message);
    this.reply = reply;
    this.status = status;
  }

  /** What there is to say of it now. */
  get words() {
    return this.message;
  }
}
