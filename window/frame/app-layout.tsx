import { Outlet } from '@tanstack/react-router'
import { TitleBar } from './title-bar.tsx'

export function AppLayout() {
  return (
    <div className="flex h-screen flex-col bg-page">
      <TitleBar />
      <div className="min-h-0 flex-1 overflow-y-auto">
        <Outlet />
      </div>
    </div>
  )
}
