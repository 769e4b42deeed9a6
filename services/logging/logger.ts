/**
 * Writes log messages to the console and to the log file. Pass a fixed text as the message, and everything else as
 * named fields of `data`. Never log a text from the journal, or a key.
 */

import { isDev } from '#config/environment.ts'
import { colorize, disableColors, stripColors } from './colors.ts'
import { isDevelopmentLoggingEnabled, type LoggerConfig, type LogLevel, loggerConfig } from './config.ts'
import { formatLogData } from './format.ts'

export interface Logger {
  debug(message: string, data?: unknown): void
  /** Like `debug`, but only in development. */
  dev(message: string, data?: unknown): void
  /** For text from the journal. Prints it in development if ORVALE_AI_TRACE is "1", and never writes it to a file. */
  sensitive(message: string, data?: unknown): void
  info(message: string, data?: unknown): void
  warn(message: string, data?: unknown): void
  error(message: string, data?: unknown): void
  child(subModule: string): Logger
}

/** Opens a log file. `write` adds a message to the file, followed by a line break. */
export type OpenLogFile = (file: { name: string; maxBytes: number }) => { write(message: string): void }

type MessageLevel = Exclude<LogLevel, 'silent'>

const BADGES = { debug: 'DBG', info: 'INF', warn: 'WRN', error: 'ERR' } satisfies Record<MessageLevel, string>

let logFile: ReturnType<OpenLogFile> | null = null
let isTraceAnnounced = false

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
  if (!loggerConfig.getColorsEnabled()) disableColors()
  configureLogFile(loggerConfig.getConfig(), openLogFile)
}

export function configureLogFile(config: LoggerConfig, openLogFile?: OpenLogFile): void {
  logFile = null
  if (!openLogFile || !config.fileLogging || loggerConfig.getFileLogLevel() === 'silent') return
  logFile = openLogFile({ name: config.fileName, maxBytes: config.fileMaxSizeMb * 1024 * 1024 })
  if (loggerConfig.shouldFileLog('info')) writeToFile(formatStartBanner())
}

function formatStartBanner(): string {
  const rule = '═'.repeat(80)
  return ['', rule, `  APPLICATION STARTED - ${new Date().toISOString()}`, `  PID: ${process.pid}`, rule, ''].join('\n')
}

export function createLogger(module: string): Logger {
  const logAt = (level: MessageLevel) => (message: string, data?: unknown) => writeMessage(module, level, message, data)
  return {
    debug: logAt('debug'),
    info: logAt('info'),
    warn: logAt('warn'),
    error: logAt('error'),
    dev: (message, data) => {
      if (isDevelopmentLoggingEnabled()) writeMessage(module, 'debug', message, data)
    },
    sensitive: (message, data) => {
      if (isDevelopmentLoggingEnabled() && process.env.ORVALE_AI_TRACE === '1') printSensitive(module, message, data)
    },
    child: (subModule) => createLogger(`${module}:${subModule}`),
  }
}

const SENSITIVE_TRACE_NOTICE =
  'Sensitive AI trace enabled for this process; journal-derived content may appear below but will not be written to application logs'

/** Prints a message with text from the journal on the console. Before the first one, it prints a warning. */
function printSensitive(module: string, message: string, data: unknown): void {
  if (!isTraceAnnounced) {
    isTraceAnnounced = true
    writeMessage(module, 'warn', SENSITIVE_TRACE_NOTICE, undefined, { consoleOnly: true })
  }
  writeMessage(module, 'info', `Sensitive trace: ${message}`, data, { consoleOnly: true })
}

function writeMessage(
  module: string,
  level: MessageLevel,
  message: string,
  data: unknown,
  { consoleOnly = false } = {},
): void {
  const isForConsole = loggerConfig.shouldConsoleLog(level)
  const isForFile = logFile !== null && !consoleOnly && loggerConfig.shouldFileLog(level)
  if (!isForConsole && !isForFile) return

  const now = new Date()
  const inline = level === 'debug' || level === 'info' // warnings and errors may take several lines
  const details = indentIfMultiline(formatLogData(data, { inline }))
  if (isForFile) {
    writeToFile(joinWords(now.toISOString(), level.toUpperCase(), `[${module}]`, message, stripColors(details)))
  }
  if (isForConsole) {
    const badge = colorize(level, BADGES[level])
    const line = joinWords(formatConsoleTime(module, now), badge, colorize('module', `[${module}]`), message, details)
    if (inline) console.log(line)
    else console.error(line)
  }
}

/** Ignores errors, such as a full disk. The message is still printed on the console. */
function writeToFile(message: string): void {
  try {
    logFile?.write(message)
  } catch {}
}

const joinWords = (...parts: string[]) => parts.filter(Boolean).join(' ')

function indentIfMultiline(details: string): string {
  return details.includes('\n') ? `\n${details.replace(/^/gm, '  ')}` : details
}

function formatConsoleTime(module: string, now: Date): string {
  const { timestamps, noTimestampModules } = loggerConfig.getConfig()
  const isWithoutTime = noTimestampModules.some((name) => module === name || module.startsWith(`${name}:`))
  if (timestamps === 'none' || isWithoutTime) return ''
  const timeOfDay = now.toTimeString().slice(0, 8)
  return colorize('time', timestamps === 'time' ? timeOfDay : now.toISOString())
}
