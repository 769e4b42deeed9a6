// Test program for save-dialog.test.ts. It asks for a save path, and also takes the role of the desktop portal that
// answers. The first argument is the portal's answer.
import { Message, MessageType, sessionBus, Variant } from 'dbus-next'
import { chooseSavePath } from './save-dialog.ts'

const [answer = '', path = ''] = process.argv.slice(2)
const portal = sessionBus()
portal.addMethodHandler((call: Message) => {
  if (call.member !== 'SaveFile') return false
  const [, title, options] = call.body
  console.log(JSON.stringify([title, options.accept_label.value, options.current_name.value, options.filters.value]))
  console.log(JSON.stringify(options.current_folder.value.toString()))
  const request = `/org/freedesktop/portal/desktop/request/${call.sender.slice(1).replace('.', '_')}/${options.handle_token.value}`
  portal.send(Message.newMethodReturn(call, 'o', [request]))
  const [outcome, results] = answer === 'cancel' ? [1, {}] : [0, { uris: new Variant('as', [answer]) }]
  portal.send(
    new Message({
      type: MessageType.SIGNAL,
      path: request,
      interface: 'org.freedesktop.portal.Request',
      member: 'Response',
      signature: 'ua{sv}',
      body: [outcome, results],
    }),
  )
  return true
})
await portal.requestName('org.freedesktop.portal.Desktop', 0)

const filter = { name: 'ZIP Archive', extension: 'zip' }
const chosen = await chooseSavePath({ title: 'Export Markdown ZIP', button: 'Export', path, filter })
console.log(JSON.stringify(chosen))
process.exit()
