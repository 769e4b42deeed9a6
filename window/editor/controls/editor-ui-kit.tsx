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
 * Our components for all controls that BlockNote can show in an entry or a chat message. If BlockNote needs a component
 * that is missing here, the page crashes. So before you use another part of BlockNote, check which components it needs.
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

/** Makes BlockNote render its controls with our components. */
export function EditorUiKitProvider({ children }: { children: ReactNode }) {
  return <ComponentsContext value={controls as unknown as AllControls}>{children}</ComponentsContext>
}

/** Props for `BlockNoteViewRaw` that disable all default controls. Each editor adds the controls that it needs. */
export const withoutDefaultUi = {
  formattingToolbar: false,
  linkToolbar: false,
  filePanel: false,
  slashMenu: false,
  emojiPicker: false,
  sideMenu: false,
  tableHandles: false,
} as const
