/*
 * Plays a phone that reaches the desktop through a relay, and checks what remains open when access
 * is switched off, the account changes, the services fail or the scope is narrowed. The desktop is
 * steered through 'vrd:device', while the effects are read from the phone's view and from the
 * requests that the services recorded. Because the desktop talks to the relay in the background,
 * most results are polled for rather than read once.
 */
import { readdir } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { Phone } from '../../../tests/support/services/phone.ts'
import { faults } from '../../../tests/support/services.ts'
import { aWorkbench } from './workbench/workbench.fixture.ts'

const patience = { timeout: 30_000 }

async function aReachableDesktop() {
  const desktop = await aWorkbench()
  const { services, ask, project } = desktop
  const phone = new Phone(services)
  await phone.untilOnline()
  // Gives false when the request is refused, which a polled expectation treats as a mismatch and
  // tries again.
  const device = async () => {
    const answer = await ask('vrd:device')
    return answer.ok && answer.value
  }
  const hostRequests = (node: string) => services.requests(new RegExp(`/hosts/${node}/`)).length
  const registrations = () => services.requests(/hosts\/register/).map(request => request.json())

  /** Leaves a claim on its way back that carries an operation. */
  async function claimInFlight() {
    // The operation would create a folder in the project, so an empty project later proves that it
    // never ran.
    const operationId = phone.submit({ kind: 'project.create', name: '不该有', directory_path: project })
    const held = services.hold(/\/claim$/)
    // By now the claim has reached the service but its answer is held, so the desktop doesn't know
    // of the operation until release is called.
    await held.arrived
    return { operationId, release: held.release }
  }
  return { ...desktop, phone, device, hostRequests, registrations, claimInFlight }
}

test.each(['off', 'another account'])(
  'after %s nothing starts, and the relay hears no more of that host',
  async how => {
    const { services, ask, phone, project, hostRequests, registrations, claimInFlight } = await aReachableDesktop()
    const node = phone.desktop.id
    const { release } = await claimInFlight()
    const other = services.addAccount()
    if (how === 'off') await ask('vrd:device', { kind: 'disable' })
    else await ask('vrd:login', { phone: other.phone, password: other.password })
    // Counted before the held claim is let go, so that any request it sets off would show as a
    // difference.
    const requestsThen = hostRequests(node)
    const registrationsThen = registrations().length
    release()

    // More than one above the old count means at least two new registrations, which gives a
    // leftover request time to show itself before the next line counts them.
    await expect.poll(() => registrations().length, patience).toBeGreaterThan(registrationsThen + 1)
    expect(hostRequests(node)).toBe(requestsThen)
    expect(await readdir(project)).toEqual([])
    if (how === 'off') return expect(registrations().at(-1)).toMatchObject({ node_id: node, enabled: false })
    const otherPhone = new Phone(services, other.id)
    await expect.poll(() => otherPhone.catalog('projects'), patience).toEqual([])
    // The other account sees this machine under a different id, so the two hosts can't be confused
    // at the relay.
    expect(otherPhone.desktop.id).not.toBe(node)
  },
)

test('an outage is shown and outlasted, and the phone can be shut out during it', async () => {
  const { services, ask, phone, device } = await aReachableDesktop()
  await expect.poll(device, patience).toMatchObject({ status: 'online', enabled: true, scope: 'account-projects' })
  await services.stop()
  await expect.poll(device, patience).toMatchObject({ status: 'offline' })
  const value = { status: 'disabled', message: '本机已关闭，正在同步到手机' }
  // Answered at once although the services are down; the message says that the phone has yet to
  // learn of it.
  expect(await ask('vrd:device', { kind: 'disable' })).toMatchObject({ value })

  await services.resume()
  await expect.poll(() => phone.desktop.enabled, patience).toBe(false)
  // The message goes once the closing has reached the service. Opening access again afterwards
  // brings back the same desktop, not a second entry.
  await expect.poll(device, patience).not.toHaveProperty('message')
  await ask('vrd:device', { kind: 'authorize-projects' })
  await expect.poll(device, patience).toMatchObject({ status: 'online' })
  expect(phone.desktops).toHaveLength(1)
})

test('a folder that is chosen is all that is open, also when it was before and for an older service', async () => {
  const { services, ask, shell, phone, project, registrations } = await aReachableDesktop()
  async function choose() {
    shell.dialogs.openDialogs.answer([project])
    return ask('vrd:device', { kind: 'authorize-workspace' })
  }
  // Chosen, widened to the account's projects, then chosen again: the second choice must narrow
  // the scope as the first did.
  await choose()
  await ask('vrd:device', { kind: 'authorize-projects' })
  expect(await choose()).toMatchObject({ value: { scope: 'legacy-workspace', workspace: project } })
  expect(phone.desktops.map(({ enabled }) => enabled)).toEqual([false, true])
  await expect(phone.perform({ kind: 'directory.list', directory_path: '/' })).rejects.toThrow('REMOTE_SCOPE')

  // A registration refused with 422 makes the desktop try again without 'scope', the form an older
  // service would accept.
  services.faults.next(/hosts\/register/, faults.answerWith(422))
  await expect.poll(() => registrations().some(body => !Object.hasOwn(body as object, 'scope')), patience).toBe(true)
})
