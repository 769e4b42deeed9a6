/**
 * One line a call, to the console and to the log file. A message is a fixed text; what varies travels beside it as one
 * object of named fields, and never comes from the journal nor from a key.
 */

import { isDev } from '#config/environment.ts'
import { styled, switchColorsOff, withoutColors } from './colors.ts'
import { isDevelopmentLoggingEnabled, type LoggerConfig, type LogLevel, loggerConfig } from './config.ts'
import { formatLogData } from './format.ts'

export interface Logger {
  debug(message: string, data?: unknown): void
  /** A debug line that only development writes. */
  dev(message: string, data?: unknown): void
  /** May show journal text: on the console only, in development only, and only when ORVALE_AI_TRACE asks for it. */
  sensitive(message: string, data?: unknown): void
  info(message: string, data?: unknown): void
  warn(message: string, data?: unknown): void
  error(message: string, data?: unknown): void
  child(subModule: string): Logger
}

/** The process says how its log file is opened; the records come as finished lines. */
export type OpenLogFile = (file: { name: string; maxBytes: number }) => { write(record: string): void }

type WrittenLevel = Exclude<LogLevel, 'silent'>

const BADGES = { debug: 'DBG', info: 'INF', warn: 'WRN', error: 'ERR' } satisfies Record<WrittenLevel, string>

let logFile: ReturnType<OpenLogFile> | null = null
let traceAnnounced = false

/** The main process's settings. */
export function getLoggerConfig(): Partial<LoggerConfig> {
  return {
    consoleLevel: 'info',
    fileLogLevel: isDev ? 'debug' : 'info',
    colors: true,
    timestamps: 'time',
    noTimestampModules: ['SyncWorker', 'SyncManager'],
    fileLogging: true,
    fileName: isDev ? 'main.dev.log' : 'main.log',
    fileMaxSizeMb: 1,
  }
}

export function configureLogger(options: Partial<LoggerConfig>, openLogFile?: OpenLogFile): void {
  loggerConfig.configure({ ...options, colors: options.colors ?? process.stdout.isTTY === true })
  if (!loggerConfig.getColorsEnabled()) switchColorsOff()
  configureLogFile(loggerConfig.getConfig(), openLogFile)
}

export function configureLogFile(config: LoggerConfig, openLogFile?: OpenLogFile): void {
  logFile = null
  if (!openLogFile || !config.fileLogging || loggerConfig.getFileLogLevel() === 'silent') return
  logFile = openLogFile({ name: config.fileName, maxBytes: config.fileMaxSizeMb * 1024 * 1024 })
  if (loggerConfig.shouldFileLog('info')) writeToFile(startMarker())
}

function startMarker(): string {
  const rule = '═'.repeat(80)
  return ['', rule, `  APPLICATION STARTED - ${new Date().toISOString()}`, `  PID: ${process.pid}`, rule, ''].join('\n')
}

export function createLogger(module: string): Logger {
  const line = (level: WrittenLevel) => (message: string, data?: unknown) => writeLine(module, level, message, data)
  return {
    debug: line('debug'),
    info: line('info'),
    warn: line('warn'),
    error: line('error'),
    dev: (message, data) => {
      if (isDevelopmentLoggingEnabled()) writeLine(module, 'debug', message, data)
    },
    sensitive: (message, data) => {
      if (!isDevelopmentLoggingEnabled() || process.env.ORVALE_AI_TRACE !== '1') return
      if (!traceAnnounced) {
        traceAnnounced = true
        const notice =
          'Sensitive AI trace enabled for this process; journal-derived content may appear below but will not be written to application logs'
        writeLine(module, 'warn', notice, undefined, { consoleOnly: true })
      }
      writeLine(module, 'info', `Sensitive trace: ${message}`, data, { consoleOnly: true })
    },
    child: (subModule) => createLogger(`${module}:${subModule}`),
  }
}

function writeLine(
  module: string,
  level: WrittenLevel,
  message: string,
  data: unknown,
  { consoleOnly = false } = {},
): void {
  const toConsole = loggerConfig.shouldConsoleLog(level)
  const toFile = logFile !== null && !consoleOnly && loggerConfig.shouldFileLog(level)
  if (!toConsole && !toFile) return

  const now = new Date()
  const inline = level === 'debug' || level === 'info'
  const details = onOwnLines(formatLogData(data, { inline }))
  if (toFile) {
    writeToFile(joined(now.toISOString(), level.toUpperCase(), `[${module}]`, message, withoutColors(details)))
  }
  if (toConsole) {
    const badge = styled(level, BADGES[level])
    const line = joined(consoleTime(module, now), badge, styled('module', `[${module}]`), message, details)
    if (inline) console.log(line)
    else console.error(line)
  }
}

/** The console has the line all the same when the disk is full. */
function writeToFile(record: string): void {
  try {
    logFile?.write(record)
  } catch {}
}

const joined = (...parts: string[]) => parts.filter(Boolean).join(' ')

function onOwnLines(details: string): string {
  return details.includes('\n') ? `\n${details.replace(/^/gm, '  ')}` : details
}

function consoleTime(module: string, now: Date): string {
  const { timestamps, noTimestampModules } = loggerConfig.getConfig()
  const timeless = noTimestampModules.some((name) => module === name || module.startsWith(`${name}:`))
  if (timestamps === 'none' || timeless) return ''
  return styled('time', timestamps === 'time' ? now.toTimeString().slice(0, 8) : now.toISOString())
}
