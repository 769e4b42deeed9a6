/** A mail that the hosted service would send. */
export interface Mail {
  to: string
  subject: string
  link: string
}

const MAX_KEPT_MAILS = 100

/** Keeps the newest mails instead of sending them, and prints them, so that the user can open their links. */
export class Outbox {
  readonly mails: Mail[] = []

  constructor(private readonly print: (text: string) => void) {}

  send(mail: Mail) {
    this.mails.push(mail)
    if (this.mails.length > MAX_KEPT_MAILS) this.mails.shift()
    this.print(`Mail to ${mail.to}: ${mail.subject}\n  ${mail.link}`)
  }
}
