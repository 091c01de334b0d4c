import { BusObject, readable } from './bus-object.ts';
import type { StatusItemOptions } from './status-item.ts';

/** A status icon as desktops look at it over the message bus. */
export class StatusIcon extends BusObject {
  Category = 'ApplicationStatus';
  Id: string;
  Title: string;
  Status = 'Active';
  WindowId = 0;
  IconName = '';
  IconPixmap: StatusItemOptions['icons'];
  ItemIsMenu = true;
  Menu = '/Menu';
  XAyatanaLabel = '';
  XAyatanaLabelGuide = '';

  constructor({ id, tooltip, icons }: StatusItemOptions) {
    super('org.kde.StatusNotifierItem');
    this.Id = id;
    this.Title = tooltip;
    this.IconPixmap = icons;
  }

  get ToolTip(): [string, unknown[], string, string] {
    return ['', [], this.XAyatanaLabel ? `${this.Title}: ${this.XAyatanaLabel}` : this.Title, ''];
  }

  relabel(text: string): void {
    if (text === this.XAyatanaLabel) return;
    this.XAyatanaLabel = text;
    this.NewToolTip();
    this.XAyatanaNewLabel();
  }

  // Desktops that do not open the menu themselves find nothing else here that a click could do.
  Activate(): void {}
  SecondaryActivate(): void {}
  ContextMenu(): void {}
  Scroll(): void {}

  NewToolTip(): void {}
  XAyatanaNewLabel(): [string, string] {
    return [this.XAyatanaLabel, ''];
  }
}

StatusIcon.configureMembers({
  properties: {
    Category: readable('s'),
    Id: readable('s'),
    Title: readable('s'),
    Status: readable('s'),
    WindowId: readable('i'),
    IconName: readable('s'),
    IconPixmap: readable('a(iiay)'),
    ToolTip: readable('(sa(iiay)ss)'),
    ItemIsMenu: readable('b'),
    Menu: readable('o'),
    XAyatanaLabel: readable('s'),
    XAyatanaLabelGuide: readable('s'),
  },
  methods: {
    Activate: { inSignature: 'ii' },
    SecondaryActivate: { inSignature: 'ii' },
    ContextMenu: { inSignature: 'ii' },
    Scroll: { inSignature: 'is' },
  },
  signals: { NewToolTip: {}, XAyatanaNewLabel: { signature: 'ss' } },
});
