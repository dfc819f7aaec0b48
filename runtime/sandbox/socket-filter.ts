/**
 * A seccomp program, in classic BPF, that leaves a command only the sockets that its network namespace confines.
 * A Unix socket can be connected to even on a read-only mount, and the session bus, the display and a container
 * daemon would each run anything for whoever connects.
 */

const machines: Partial<Record<NodeJS.Architecture, { audit: number; socket: number; socketpair: number }>> = {
  x64: { audit: 0xc000003e, socket: 41, socketpair: 53 },
  arm64: { audit: 0xc00000b7, socket: 198, socketpair: 199 },
}

const ioUringSetup = 425
const x32CallBit = 0x40000000
const families = { inet: 2, inet6: 10, netlink: 16 }
const socketTypes = { mask: 0xf, stream: 1, sequencedPacket: 5 }
const offsets = { call: 0, architecture: 4, firstArgument: 16, secondArgument: 24 }
const verdicts = { allow: 0x7fff0000, notPermitted: 0x00050001 }

type Label = 'socket' | 'allow' | 'refuse'

interface Instruction {
  code: number
  value: number
  label?: Label
  whenTrue?: Label
  whenFalse?: Label
}

const load = (offset: number): Instruction => ({ code: 0x20, value: offset })
const mask = (bits: number): Instruction => ({ code: 0x54, value: bits })
const ifEqual = (value: number, whenTrue: Label): Instruction => ({ code: 0x15, value, whenTrue })
const unlessEqual = (value: number, whenFalse: Label): Instruction => ({ code: 0x15, value, whenFalse })
const ifAtLeast = (value: number, whenTrue: Label): Instruction => ({ code: 0x35, value, whenTrue })
const answer = (value: number): Instruction => ({ code: 0x06, value })

/** Nothing for a processor whose call numbers aren't known here. */
export function socketFilter(architecture: NodeJS.Architecture): Buffer | undefined {
  const machine = machines[architecture]
  if (!machine) return undefined
  return assemble([
    // The 32-bit calls have other numbers, and io_uring makes sockets without a call.
    load(offsets.architecture),
    unlessEqual(machine.audit, 'refuse'),
    load(offsets.call),
    ifAtLeast(x32CallBit, 'refuse'),
    ifEqual(ioUringSetup, 'refuse'),
    ifEqual(machine.socket, 'socket'),
    unlessEqual(machine.socketpair, 'allow'),

    // A connected pair is how programs talk to their children. One of datagrams could be aimed elsewhere.
    load(offsets.secondArgument),
    mask(socketTypes.mask),
    ifEqual(socketTypes.stream, 'allow'),
    { ...ifEqual(socketTypes.sequencedPacket, 'allow'), whenFalse: 'refuse' },

    { ...load(offsets.firstArgument), label: 'socket' },
    ...Object.values(families).map(family => ifEqual(family, 'allow')),

    { ...answer(verdicts.notPermitted), label: 'refuse' },
    { ...answer(verdicts.allow), label: 'allow' },
  ])
}

function assemble(program: Instruction[]): Buffer {
  const encoded = program.map(({ code, value, whenTrue, whenFalse }, index) => {
    const distanceTo = (label?: Label) => (label ? program.findIndex(other => other.label === label) - index - 1 : 0)
    const bytes = Buffer.alloc(8)
    bytes.writeUInt16LE(code, 0)
    bytes.writeUInt8(distanceTo(whenTrue), 2)
    bytes.writeUInt8(distanceTo(whenFalse), 3)
    bytes.writeUInt32LE(value, 4)
    return bytes
  })
  return Buffer.concat(encoded)
}
