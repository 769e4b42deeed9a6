/** The log settings of this process. Changes also apply to loggers that already exist. */

export type LogLevel = 'debug' | 'info' | 'warn' | 'error' | 'silent'

export const LEVEL_PRIORITY = { debug: 0, info: 1, warn: 2, error: 3, silent: 4 } satisfies Record<LogLevel, number>

export interface LoggerConfig {
  consoleLevel: LogLevel
  /** Defaults to `consoleLevel`. */
  fileLogLevel?: LogLevel
  colors: boolean
  /** What lines on the console begin with: the time of day, nothing, or date and time in UTC. */
  timestamps: 'time' | 'none' | 'iso'
  noTimestampModules: string[]
  maxObjectDepth: number
  maxStringLength: number
  fileLogging: boolean
  fileName: string
  fileMaxSizeMb: number
}

/**
 * Returns whether the program runs in development. The main process sets `ORVALE_DEVELOPMENT`, and workers inherit it.
 */
export const isDevelopmentLoggingEnabled = () => process.env.ORVALE_DEVELOPMENT === '1'

class LoggerConfigManager {
  #config: LoggerConfig = {
    consoleLevel: 'info',
    colors: true,
    timestamps: 'time',
    noTimestampModules: ['SyncWorker', 'AnalysisWorker', 'SyncManager', 'AnalysisManager'],
    maxObjectDepth: 3,
    maxStringLength: 200,
    fileLogging: true,
    fileName: isDevelopmentLoggingEnabled() ? 'main.dev.log' : 'main.log',
    fileMaxSizeMb: 5,
  }

  configure(options: Partial<LoggerConfig>): void {
    this.#config = { ...this.#config, ...options }
  }

  getConfig(): LoggerConfig {
    return { ...this.#config }
  }

  getConsoleLogLevel(): LogLevel {
    return this.#config.consoleLevel
  }

  getFileLogLevel(): LogLevel {
    return this.#config.fileLogLevel ?? this.#config.consoleLevel
  }

  getColorsEnabled(): boolean {
    return this.#config.colors
  }

  shouldConsoleLog(level: LogLevel): boolean {
    return isLogged(level, this.getConsoleLogLevel())
  }

  shouldFileLog(level: LogLevel): boolean {
    return this.#config.fileLogging && isLogged(level, this.getFileLogLevel())
  }
}

function isLogged(level: LogLevel, threshold: LogLevel): boolean {
  return level !== 'silent' && threshold !== 'silent' && LEVEL_PRIORITY[level] >= LEVEL_PRIORITY[threshold]
}

export const loggerConfig = new LoggerConfigManager()
