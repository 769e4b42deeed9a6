/** A mail that the hosted service would send. */
export interface Mail {
  to: string
  subject: string
  link: string
}

const KEPT = 100

/** The newest mails, oldest first. Each is also printed, so that a person can follow its link. */
export class Outbox {
  readonly mails: Mail[] = []

  constructor(private readonly print: (text: string) => void) {}

  send(mail: Mail) {
    this.mails.push(mail)
    if (this.mails.length > KEPT) this.mails.shift()
    this.print(`Mail to ${mail.to}: ${mail.subject}\n  ${mail.link}`)
  }
}
