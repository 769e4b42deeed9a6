/** Reads from the files in `/proc` how much memory and processor time a process uses. Only works on Linux. */

import { readdirSync, readFileSync } from 'node:fs'

export function readMemoryMegabytes(processId: number | undefined): number {
  const status = readFileSync(`/proc/${processId}/status`, 'utf8')
  const kilobytes = Number(/VmRSS:\s+(\d+)/.exec(status)?.[1])
  return kilobytes / 1024
}

export function readProcessorTime(processId: number | undefined): number {
  return readProcess(processId).processorMs
}

/** Returns the processor time that a process and all its descendants have used so far, in milliseconds. */
export function readTotalProcessorTime(processId: number): number {
  const processes = listProcesses()
  const sumWithChildren = (id: number): number => {
    let sum = processes.find((process) => process.id === id)?.processorMs ?? 0
    for (const child of processes) if (child.parentId === id) sum += sumWithChildren(child.id)
    return sum
  }
  return sumWithChildren(processId)
}

interface ProcessInfo {
  id: number
  parentId: number
  processorMs: number
}

function listProcesses(): ProcessInfo[] {
  const processes: ProcessInfo[] = []
  for (const name of readdirSync('/proc')) {
    if (!/^\d+$/.test(name)) continue
    try {
      processes.push(readProcess(Number(name)))
    } catch {
      // The process has ended in the meantime.
    }
  }
  return processes
}

function readProcess(id: number | undefined): ProcessInfo {
  const [, afterName = ''] = readFileSync(`/proc/${id}/stat`, 'utf8').split(') ')
  const fields = afterName.split(' ').map(Number)
  const { 1: parentId = 0, 11: userTicks = 0, 12: systemTicks = 0 } = fields
  return { id: Number(id), parentId, processorMs: (userTicks + systemTicks) * 10 } // a tick is 10 ms
}
