import { ComponentsContext, type ComponentProps as KitProps } from '@blocknote/react'
import type { ComponentProps, ReactNode } from 'react'
import { EditorFilePanel } from './file-panel.tsx'
import { EditorSideMenu, EditorSideMenuButton, EditorTableExtendButton, EditorTableHandle } from './handles.tsx'
import {
  EditorMenu,
  EditorMenuDivider,
  EditorMenuDropdown,
  EditorMenuItem,
  EditorMenuLabel,
  EditorMenuTrigger,
} from './menu.tsx'
import {
  EditorGridEmpty,
  EditorGridItem,
  EditorGridLoader,
  EditorGridMenu,
  EditorSuggestionEmpty,
  EditorSuggestionItem,
  EditorSuggestionLabel,
  EditorSuggestionLoader,
  EditorSuggestionMenu,
} from './suggestions.tsx'
import { EditorTextInput } from './text-input.tsx'
import { EditorToolbar, EditorToolbarButton, EditorToolbarSelect } from './toolbar.tsx'

const toolbar = { Root: EditorToolbar, Button: EditorToolbarButton }

/**
 * Everything that the editor kit can come to draw in a journal entry or a message. A control that is missing here takes the page down
 * when it is drawn, so whoever shows another part of the kit has to look what it needs.
 */
const controls = {
  FormattingToolbar: { ...toolbar, Select: EditorToolbarSelect },
  LinkToolbar: toolbar,
  SideMenu: { Root: EditorSideMenu, Button: EditorSideMenuButton },
  FilePanel: { Root: EditorFilePanel },
  SuggestionMenu: {
    Root: EditorSuggestionMenu,
    Item: EditorSuggestionItem,
    Label: EditorSuggestionLabel,
    EmptyItem: EditorSuggestionEmpty,
    Loader: EditorSuggestionLoader,
  },
  GridSuggestionMenu: {
    Root: EditorGridMenu,
    Item: EditorGridItem,
    EmptyItem: EditorGridEmpty,
    Loader: EditorGridLoader,
  },
  TableHandle: { Root: EditorTableHandle, ExtendButton: EditorTableExtendButton },
  Generic: {
    Toolbar: toolbar,
    Menu: {
      Root: EditorMenu,
      Trigger: EditorMenuTrigger,
      Dropdown: EditorMenuDropdown,
      Item: EditorMenuItem,
      Label: EditorMenuLabel,
      Divider: EditorMenuDivider,
      Button: EditorSideMenuButton,
    },
    Form: { TextInput: EditorTextInput },
  },
} satisfies { [Group in keyof KitProps]?: object }

type AllControls = ComponentProps<typeof ComponentsContext.Provider>['value']

/** Has the editor kit draw its controls with our own. */
export function EditorUiKitProvider({ children }: { children: ReactNode }) {
  return <ComponentsContext value={controls as unknown as AllControls}>{children}</ComponentsContext>
}

/** For the editor's view: each place puts in the controls that it wants. */
export const withoutDefaultUi = {
  formattingToolbar: false,
  linkToolbar: false,
  filePanel: false,
  slashMenu: false,
  emojiPicker: false,
  sideMenu: false,
  tableHandles: false,
} as const
