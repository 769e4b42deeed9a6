/** How this process logs. Loggers made earlier follow every change from their next line on. */

export type LogLevel = 'debug' | 'info' | 'warn' | 'error' | 'silent'

export const LEVEL_PRIORITY = { debug: 0, info: 1, warn: 2, error: 3, silent: 4 } satisfies Record<LogLevel, number>

export interface LoggerConfig {
  consoleLevel: LogLevel
  /** The console's level when absent. */
  fileLogLevel?: LogLevel
  colors: boolean
  /** The console's time of day, none, or the full UTC time. */
  timestamps: 'time' | 'none' | 'iso'
  /** Modules whose console lines carry no time. */
  noTimestampModules: string[]
  maxObjectDepth: number
  maxStringLength: number
  fileLogging: boolean
  fileName: string
  fileMaxSizeMb: number
}

/** Workers inherit the flag from the main process. */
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
    return passes(level, this.getConsoleLogLevel())
  }

  shouldFileLog(level: LogLevel): boolean {
    return this.#config.fileLogging && passes(level, this.getFileLogLevel())
  }
}

function passes(level: LogLevel, threshold: LogLevel): boolean {
  return level !== 'silent' && threshold !== 'silent' && LEVEL_PRIORITY[level] >= LEVEL_PRIORITY[threshold]
}

export const loggerConfig = new LoggerConfigManager()
