/**
 * Which component draws what. A subject adds its view by one line in its map; what has no line yet draws nothing.
 */
import type { Component } from 'svelte';
import type { SideView } from './state/docks.svelte.ts';
import type { DocumentKind } from './state/editor.svelte.ts';
import type { BottomView } from './state/sections.ts';
import TerminalView from './terminals/TerminalView.svelte';

/** The body of a tab: `id` names a document of `app.tabs`, or a shell. */
export type TabBody = Component<{ id: string; groupId: string }>;
/** A tool window: its body, and the buttons in its header before the close button. */
export type ToolView = { title: string; body: Component; actions?: Component };

export const tabViews: Partial<Record<DocumentKind | 'terminal', TabBody>> = { terminal: TerminalView };

export const sideViews: Partial<Record<SideView, ToolView>> = {};

export const bottomViews: Partial<Record<BottomView, ToolView>> = {};
