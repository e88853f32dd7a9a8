// What the application asks of macOS and Node cannot do: menu bar, dialogs, notifications, the browser's windows,
// sleep. One line of JSON is one request, answer or event; src/main/shell/native is the other side.
//
// Run by `osascript -l JavaScript`. Its bridge calls a method without arguments when its name is read, so that
// `app.run` runs. `$('text')` makes an object of the system, `ObjC.unwrap` one of ours.

ObjC.import('Cocoa');
ObjC.import('stdlib');

const app = $.NSApplication.sharedApplication;
const input = $.NSFileHandle.fileHandleWithStandardInput;
const output = $.NSFileHandle.fileHandleWithStandardOutput;
const scripting = Application.currentApplication();
scripting.includeStandardAdditions = true;

/** What the system calls the changes of power and screen that the application hears of. */
const POWER_STATES = new Map(
  [
    [$.NSWorkspaceWillSleepNotification, 'suspend'],
    [$.NSWorkspaceDidWakeNotification, 'resume'],
    [$.NSWorkspaceWillPowerOffNotification, 'shutdown'],
  ].map(([name, state]) => [ObjC.unwrap(name), state]),
);
const SCREEN_STATES = new Map([
  ['com.apple.screenIsLocked', 'lock'],
  ['com.apple.screenIsUnlocked', 'unlock'],
]);

/** The icons in the menu bar, by the name that the application gave them. */
const trays = {};

/** Everything in a line is ASCII: a character is never cut between two reads. */
function say(message) {
  const line = JSON.stringify(message).replace(
    /[\u0080-\uffff]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
  output.writeData($(`${line}\n`).dataUsingEncoding($.NSUTF8StringEncoding));
}

/** A picture names a file or holds the content of one. */
function imageOf(picture, longestSide) {
  const image = picture.file
    ? $.NSImage.alloc.initWithContentsOfFile($(picture.file))
    : $.NSImage.alloc.initWithData($.NSData.alloc.initWithBase64EncodedStringOptions($(picture.data), 0));
  if (image.isNil()) throw new Error('The picture cannot be read');
  const side = Math.min(longestSide, Number(image.size.width));
  image.setSize($.NSMakeSize(side, side));
  return image;
}

function menuItem(entry, clicked) {
  if (!entry.label) return $.NSMenuItem.separatorItem;
  const key = /^Cmd\+(.)$/.exec(entry.shortcut || '');
  const item = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent(
    $(entry.label),
    'menuItemChosen:',
    $(key ? key[1].toLowerCase() : ''),
  );
  item.setTarget(receiver);
  item.setEnabled(entry.enabled);
  item.setRepresentedObject($(JSON.stringify(clicked)));
  if (entry.picture) item.setImage(imageOf(entry.picture, 16));
  return item;
}

/** A program without a window of its own must come forward before it can ask anything. */
function askInFront(dialog) {
  app.activateIgnoringOtherApps(true);
  return Number(dialog.runModal);
}

function browser({ window }) {
  const running = $.NSRunningApplication.runningApplicationWithProcessIdentifier(window);
  if (running.isNil()) throw new Error('The window is gone');
  return running;
}

/** NSAlertStyle */
const ALERT_STYLES = { warning: 0, info: 1, question: 1, error: 2 };

const requests = {
  tray({ tray, image, template, tooltip, revision, menu }) {
    const picture = imageOf({ file: image }, 20);
    picture.setTemplate(template);
    if (!trays[tray]) trays[tray] = $.NSStatusBar.systemStatusBar.statusItemWithLength(-1); // as wide as its picture
    trays[tray].button.setImage(picture);
    trays[tray].button.setToolTip($(tooltip));
    const list = $.NSMenu.alloc.init;
    list.setAutoenablesItems(false);
    menu.forEach((entry, index) => {
      list.addItem(menuItem(entry, { event: 'tray.menu', tray, revision, index }));
    });
    trays[tray].setMenu(list);
  },

  'tray.remove'({ tray }) {
    if (trays[tray]) $.NSStatusBar.systemStatusBar.removeStatusItem(trays[tray]);
    delete trays[tray];
  },

  notify({ title, body }) {
    scripting.displayNotification(body, { withTitle: title });
  },

  choose({ title, message, button, kind, multiple, startIn, extensions }) {
    const panel = $.NSOpenPanel.openPanel;
    panel.setMessage($(message || title)); // the panel shows no title
    panel.setCanChooseFiles(kind !== 'folder');
    panel.setCanChooseDirectories(kind !== 'file');
    panel.setCanCreateDirectories(true);
    panel.setAllowsMultipleSelection(multiple);
    if (button) panel.setPrompt($(button));
    if (startIn) panel.setDirectoryURL($.NSURL.fileURLWithPath($(startIn)));
    if (extensions.length > 0) panel.setAllowedFileTypes($(extensions));
    if (askInFront(panel) !== 1) return []; // NSModalResponseOK
    return ObjC.unwrap(panel.URLs).map((url) => ObjC.unwrap(url.path));
  },

  message({ kind, title, message, buttons }) {
    const alert = $.NSAlert.alloc.init;
    alert.setMessageText($(title));
    alert.setInformativeText($(message));
    alert.setAlertStyle(ALERT_STYLES[kind]);
    buttons.forEach((label, index) => {
      const button = alert.addButtonWithTitle($(label));
      if (index > 0 && index === buttons.length - 1) button.setKeyEquivalent($('\u001b')); // Escape
    });
    return askInFront(alert) - 1000; // NSAlertFirstButtonReturn
  },

  /** The program that opens web addresses for the user. */
  browser() {
    const address = $.NSURL.URLWithString($('https://example.com/'));
    const found = $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL(address);
    return found.isNil() ? null : ObjC.unwrap(found.path);
  },

  power() {
    app.setDelegate(receiver);
    const center = $.NSWorkspace.sharedWorkspace.notificationCenter;
    center.removeObserver(receiver);
    for (const name of POWER_STATES.keys()) {
      center.addObserverSelectorNameObject(receiver, 'powerChanged:', $(name), $());
    }
    const others = $.NSDistributedNotificationCenter.defaultCenter;
    others.removeObserver(receiver);
    for (const name of SCREEN_STATES.keys()) {
      // At once: a program in the background would hear of it only when it comes to the front.
      const atOnce = $.NSNotificationSuspensionBehaviorDeliverImmediately;
      others.addObserverSelectorNameObjectSuspensionBehavior(receiver, 'powerChanged:', $(name), $(), atOnce);
    }
  },

  /** On macOS, a program is hidden and shown as a whole; its process stands for its window. */
  'window.find'({ process }) {
    const running = $.NSRunningApplication.runningApplicationWithProcessIdentifier(process);
    return running.isNil() || !running.isFinishedLaunching ? null : process;
  },

  'window.hide'(request) {
    browser(request).hide;
  },

  'window.show'(request) {
    const running = browser(request);
    running.unhide;
    running.activateWithOptions(3); // NSApplicationActivateAllWindows, NSApplicationActivateIgnoringOtherApps
  },
};

function answer(line) {
  const request = JSON.parse(line);
  try {
    if (!requests[request.do]) throw new Error(`Nobody knows "${request.do}"`);
    const value = requests[request.do](request);
    say({ id: request.id, ok: true, value: value === undefined ? null : value });
  } catch (error) {
    say({ id: request.id, ok: false, error: error instanceof Error ? error.message : String(error) });
  }
}

let rest = '';

function listen() {
  // Also while a dialog or a menu is open.
  const modes = [$.NSDefaultRunLoopMode, $.NSModalPanelRunLoopMode, $.NSEventTrackingRunLoopMode];
  input.waitForDataInBackgroundAndNotifyForModes($(modes.map((mode) => ObjC.unwrap(mode))));
}

function hear() {
  const data = input.availableData;
  if (Number(data.length) === 0) $.exit(0); // the application is gone
  rest += ObjC.unwrap($.NSString.alloc.initWithDataEncoding(data, $.NSUTF8StringEncoding));
  const lines = rest.split('\n');
  rest = lines.pop();
  listen(); // first: a dialog answers only when the user does
  lines.forEach(answer);
}

ObjC.registerSubclass({
  name: 'VezorIvariveReceiver',
  superclass: 'NSObject',
  methods: {
    'inputArrived:': { types: ['void', ['id']], implementation: hear },
    'menuItemChosen:': {
      types: ['void', ['id']],
      implementation: (item) => say(JSON.parse(ObjC.unwrap(item.representedObject))),
    },
    // The session goes on to end when this program does, which follows the application: that saves its worlds first.
    'applicationShouldTerminate:': {
      types: ['unsigned long', ['id']],
      implementation: () => {
        say({ event: 'power', state: 'shutdown' });
        return 2; // NSTerminateLater
      },
    },
    'powerChanged:': {
      types: ['void', ['id']],
      implementation: (notification) => {
        const name = ObjC.unwrap(notification.name);
        say({ event: 'power', state: POWER_STATES.get(name) ?? SCREEN_STATES.get(name) });
      },
    },
  },
});
const receiver = $.VezorIvariveReceiver.alloc.init;

app.setActivationPolicy($.NSApplicationActivationPolicyAccessory); // no icon in the dock
$.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(
  receiver,
  'inputArrived:',
  $.NSFileHandleDataAvailableNotification,
  input,
);
say({ event: 'ready' });
listen();
app.run;
