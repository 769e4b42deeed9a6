export interface WindowState {
  isMaximized: boolean
  isFullScreen: boolean
  isFocused: boolean
}
