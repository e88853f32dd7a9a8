// What the application asks of Windows and Node cannot do: tray, dialogs, notifications, the browser's window,
// shortcuts, sleep. One line of JSON is one request, answer or event; src/main/shell/native is the other side.
//
// Compiled by the compiler that Windows brings: C# 5 and ASCII only, and nothing from System.Core (HashSet, Linq).

using System;
using System.Collections.Generic;
using System.Drawing;
using System.Drawing.Drawing2D;
using System.IO;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;
using System.Web.Script.Serialization;
using System.Windows.Forms;
using Details = System.Collections.Generic.Dictionary<string, object>;

namespace VezorIvarive
{
    /// <summary>
    /// Carries the conversation with the application. A background thread reads lines and posts
    /// them to the thread of the windows, where Answer parses one, Do carries it out and Say writes
    /// the result. Events from the tray and from Desk leave through Say on that same thread, so
    /// Trays and the output need no lock and lines do not mix.
    /// </summary>
    public static class DesktopHelper
    {
        /// <summary>
        /// The serializer's default limit would refuse very long lines, and a request may carry
        /// pictures as base64.
        /// </summary>
        static readonly JavaScriptSerializer Json = new JavaScriptSerializer { MaxJsonLength = int.MaxValue };
        /// <summary>
        /// By the id that the application chose. An icon enters after its first Show has succeeded,
        /// so a picture that cannot be read leaves no entry.
        /// </summary>
        static readonly Dictionary<string, TrayIcon> Trays = new Dictionary<string, TrayIcon>();
        static StreamWriter output;
        static Desk desk;

        /// Returns when the application has closed its end of the conversation.
        public static void Run()
        {
            // Has to come before the first window is made. Otherwise Windows reports scaled
            // coordinates and sizes, and stretches what is drawn.
            Native.SetProcessDPIAware();
            Application.EnableVisualStyles();
            // Without a listener, Windows Forms would show the user a dialog.
            Application.ThreadException += delegate(object sender, ThreadExceptionEventArgs failure)
            {
                // Standard output carries JSON lines and nothing else, so failures go to the error
                // stream.
                Console.Error.WriteLine(failure.Exception);
            };
            // Without a byte order mark, which would stand in front of the first JSON line.
            // AutoFlush sends every line at once, where a buffer would keep answers back.
            output = new StreamWriter(Console.OpenStandardOutput(), new UTF8Encoding(false)) { AutoFlush = true };
            // Must exist before the reader starts, since BeginInvoke needs a window handle. The
            // constructor creates it on this thread, which is why requests arrive here.
            desk = new Desk();
            Say(new Details { { "event", "ready" } });
            var reader = new Thread(Listen);
            // A thread blocked in ReadLine must not keep the process alive.
            reader.IsBackground = true;
            reader.Start();
            // The loop that runs what Listen posts. It has no main form whose closing would end
            // it; the process ends in End.
            Application.Run();
        }

        /// Only waits for lines: everything is done on the thread that the windows belong to.
        static void Listen()
        {
            var input = new StreamReader(Console.OpenStandardInput(), new UTF8Encoding(false));
            for (string line = input.ReadLine(); line != null; line = input.ReadLine())
            {
                // The delegate runs later, when the loop may already have put the next line into
                // the shared variable. This copy belongs to one pass.
                string request = line;
                desk.BeginInvoke(new Action(delegate { Answer(request); }));
            }
            // Queued behind the requests that were already posted, so those are taken up before
            // the process ends.
            desk.BeginInvoke(new Action(End));
        }

        /// An icon that is not taken out of the tray stays there until the pointer touches it.
        static void End()
        {
            foreach (TrayIcon tray in Trays.Values) tray.Remove();
            // Ends the process from whichever message loop is running, also from inside a dialog
            // or HoldSession, whose loop has no other way out.
            Environment.Exit(0);
        }

        /// <summary>
        /// One call is one line: the serializer escapes line breaks within texts, so they cannot
        /// split a message.
        /// </summary>
        public static void Say(Details message)
        {
            output.WriteLine(Json.Serialize(message));
        }

        /// <summary>
        /// The line is parsed and its id read outside the try: without an id there is nobody to
        /// answer, and the failure goes to the error stream. While a dialog is open its message
        /// loop goes on taking requests, so answers can overtake each other, and the id tells which
        /// is which.
        /// </summary>
        static void Answer(string line)
        {
            var request = (Details)Json.DeserializeObject(line);
            var answer = new Details { { "id", request["id"] } };
            try
            {
                // When Do throws, this assignment does not happen, and the answer has an error and
                // no value.
                answer["value"] = Do(request);
                answer["ok"] = true;
            }
            catch (Exception failure)
            {
                answer["ok"] = false;
                answer["error"] = failure.Message;
            }
            Say(answer);
        }

        /// <summary>
        /// Returns what the answer carries as its value, which is null for requests that only do
        /// something. An exception from here, or from what it calls, becomes the error text in
        /// Answer.
        /// </summary>
        static object Do(Details request)
        {
            switch ((string)request["do"])
            {
                case "tray":
                    TrayIcon tray;
                    var id = (string)request["tray"];
                    // A known id changes the icon that is there, so that the application can send
                    // the whole tray again for each change.
                    if (!Trays.TryGetValue(id, out tray)) tray = new TrayIcon(id);
                    tray.Show(request);
                    Trays[id] = tray;
                    return null;
                case "tray.remove":
                    TrayIcon removed;
                    // Removing an icon that is not there succeeds, so the request can be repeated.
                    if (!Trays.TryGetValue((string)request["tray"], out removed)) return null;
                    Trays.Remove((string)request["tray"]);
                    removed.Remove();
                    return null;
                case "notify":
                    // Takes whichever icon comes first and returns within the first pass. The
                    // throw below is reached when there is no icon.
                    foreach (TrayIcon speaker in Trays.Values)
                    {
                        speaker.Notify(request);
                        return null;
                    }
                    throw new InvalidOperationException("Windows shows notifications only beside a tray icon");
                case "choose":
                    return FileChooser.Choose(Windows.OwnerOr(desk.Handle), request);
                case "message":
                    return Question.Ask(Windows.OwnerOr(desk.Handle), request);
                case "power":
                    desk.ListenToPower((string)request["reasonToWait"]);
                    return null;
                case "window.find":
                    // The deserializer picks int, long or decimal by the size of a number. Convert
                    // accepts them all, while a cast would fail on any type but the exact one.
                    return Windows.Find(Convert.ToUInt32(request["process"]), (string)request["title"]);
                case "window.adopt":
                    Windows.Adopt(Windows.Of(request));
                    return null;
                case "window.hide":
                    Native.ShowWindow(Windows.Of(request), 0); // SW_HIDE, which also clears the taskbar
                    return null;
                case "window.show":
                    Windows.Show(Windows.Of(request));
                    return null;
                case "window.icon":
                    Windows.SetIcon(Windows.Of(request), request["picture"]);
                    return null;
                case "window.minimum":
                    Windows.SetMinimum(
                        Windows.Of(request), Convert.ToInt32(request["width"]), Convert.ToInt32(request["height"]));
                    return null;
                case "shortcut.read":
                    return Shortcut.Read((string)request["path"]);
                case "shortcut.icon":
                    Shortcut.SetIcon(
                        (string)request["path"], (string)request["icon"], Convert.ToInt32(request["index"]));
                    return null;
                default:
                    throw new ArgumentException("Unknown request");
            }
        }
    }

    /// A window that nobody sees. It brings requests to this thread, hears of sleep, and owns dialogs that no other
    /// window can own.
    sealed class Desk : Form
    {
        const int PowerMessage = 0x0218; // WM_POWERBROADCAST
        const long Suspend = 0x0004; // PBT_APMSUSPEND
        const long Resume = 0x0012; // PBT_APMRESUMEAUTOMATIC
        const int SessionEnds = 0x0016; // WM_ENDSESSION
        const int SessionMessage = 0x02B1; // WM_WTSSESSION_CHANGE
        const long Locked = 7; // WTS_SESSION_LOCK
        const long Unlocked = 8; // WTS_SESSION_UNLOCK
        /// <summary>
        /// Until the application asks for power events, the messages pass through without a word,
        /// and the end of the session is not held up.
        /// </summary>
        bool listening;
        /// <summary>
        /// The text that Windows is given as the reason why this program holds up the end of the
        /// session.
        /// </summary>
        string reasonToWait;

        /// <summary>
        /// Reading Handle creates the window. With Opacity at 0 it stays unseen even when
        /// HoldSession has to show it, and its place in the middle of the screen is where Question
        /// centres a form that it owns.
        /// </summary>
        public Desk()
        {
            ShowInTaskbar = false;
            TopMost = true;
            Opacity = 0;
            StartPosition = FormStartPosition.CenterScreen;
            // The application starts this program hidden, and Windows then hides the first window that it shows,
            // whatever it asks for. Let that be this one, not a dialog.
            Native.ShowWindow(Handle, 10); // SW_SHOWDEFAULT
            // The first showing is used up now, and the window goes back to being hidden.
            Native.ShowWindow(Handle, 0);
        }

        /// <summary>
        /// A repeated request only changes the reason. The registrations are made once, since a
        /// second one could bring the same message twice.
        /// </summary>
        public void ListenToPower(string reason)
        {
            reasonToWait = reason;
            if (listening) return;
            listening = true;
            // The end of the session reaches this program first, and the games only when it lets go.
            Native.SetProcessShutdownParameters(0x3FF, 0);
            // Machines that sleep lightly tell only those who asked.
            Native.RegisterSuspendResumeNotification(Handle, 0);
            Native.WTSRegisterSessionNotification(Handle, 0); // of this session only
        }

        /// <summary>
        /// Reports what the application wants to hear and passes the message on to the base class.
        /// At the end of a session it does not get that far, because HoldSession does not return.
        /// </summary>
        protected override void WndProc(ref Message message)
        {
            if (listening && message.Msg == PowerMessage)
            {
                long what = message.WParam.ToInt64();
                // Other values of the same message, such as a change of the power source, cause no
                // event.
                if (what == Suspend) DesktopHelper.Say(new Details { { "event", "power" }, { "state", "suspend" } });
                if (what == Resume) DesktopHelper.Say(new Details { { "event", "power" }, { "state", "resume" } });
            }
            if (listening && message.Msg == SessionMessage)
            {
                long what = message.WParam.ToInt64();
                if (what == Locked) DesktopHelper.Say(new Details { { "event", "power" }, { "state", "lock" } });
                if (what == Unlocked) DesktopHelper.Say(new Details { { "event", "power" }, { "state", "unlock" } });
            }
            // A zero here means that the end of the session was called off, and then there is
            // nothing to report or to hold.
            if (listening && message.Msg == SessionEnds && message.WParam != IntPtr.Zero)
            {
                // Has to be said before the hold, or the application would not learn that it
                // should finish.
                DesktopHelper.Say(new Details { { "event", "power" }, { "state", "shutdown" } });
                HoldSession();
            }
            base.WndProc(ref message);
        }

        /// The session goes on to end when this program does, which follows the application: that saves its worlds first.
        void HoldSession()
        {
            // Returning from this message would allow Windows to end the process. The loop keeps
            // it inside, yet still handles what is posted: requests are answered during the
            // shutdown, and End leaves through Environment.Exit when the application closes its
            // side.
            Native.ShutdownBlockReasonCreate(Handle, reasonToWait);
            // Windows waits only for programs with a window that could be seen.
            Native.ShowWindow(Handle, 8); // SW_SHOWNA
            while (true)
            {
                Application.DoEvents();
                // Without the pause, the loop would keep a processor core busy while it waits.
                Thread.Sleep(20);
            }
        }
    }

    /// <summary>
    /// One icon in the tray with its menu. Show takes the wanted state as a whole, and FillMenu
    /// brings the menu up to it as soon as the menu is closed. Clicks go out as events with the id
    /// of the icon.
    /// </summary>
    sealed class TrayIcon
    {
        readonly string id;
        readonly NotifyIcon icon = new NotifyIcon();
        readonly ContextMenuStrip menu = new ContextMenuStrip();
        string image;
        /// <summary>
        /// Icon.FromHandle does not take ownership, so the handle is kept here until the next
        /// picture replaces it.
        /// </summary>
        IntPtr imageHandle;
        /// <summary>
        /// The last request that came in, and below it the one that the menu was built from. They
        /// differ while an open menu delays the change.
        /// </summary>
        Details wanted;
        Details filled;
        /// <summary>
        /// Handed back to the application with a click. It is read at that moment, so the event
        /// names the notification that was given last.
        /// </summary>
        object notification;

        public TrayIcon(string id)
        {
            this.id = id;
            icon.ContextMenuStrip = menu;
            icon.MouseClick += delegate(object sender, MouseEventArgs click)
            {
                // The right button is left to the context menu, which opens by itself.
                if (click.Button == MouseButtons.Left)
                    DesktopHelper.Say(new Details { { "event", "tray.click" }, { "tray", id } });
            };
            icon.BalloonTipClicked += delegate
            {
                DesktopHelper.Say(new Details { { "event", "notification.click" }, { "notification", notification } });
            };
            // A menu that came while the user had the old one open waits until the click in it is through.
            menu.Closed += delegate { menu.BeginInvoke(new Action(FillMenu)); };
        }

        public void Show(Details request)
        {
            var path = (string)request["image"];
            // The same path is not read again, so a new picture needs a new path.
            if (path != image)
            {
                // Loaded before anything changes: a file that cannot be read throws here, and the
                // old icon stays. The old handle is destroyed only after the new icon has taken
                // its place.
                IntPtr next = Pictures.IconOf(new Details { { "file", path } }, SystemInformation.SmallIconSize);
                icon.Icon = Icon.FromHandle(next);
                if (imageHandle != IntPtr.Zero) Native.DestroyIcon(imageHandle);
                imageHandle = next;
                image = path;
            }
            // NotifyIcon throws an exception for a text of more than 63 characters.
            icon.Text = Cut((string)request["tooltip"], 63);
            wanted = request;
            FillMenu();
            // Comes last, so that a new icon appears with its picture, text and menu in place.
            icon.Visible = true;
        }

        public void Remove()
        {
            icon.Visible = false;
            icon.Dispose();
        }

        public void Notify(Details request)
        {
            // Set first, because the click handler reads it. The cuts below fit the room that
            // Windows has: 64 characters for the title and 256 for the text, each with its closing
            // zero.
            notification = request["notification"];
            // An empty text is refused.
            icon.ShowBalloonTip(
                10000, Cut((string)request["title"], 63), Cut((string)request["body"] + " ", 255), ToolTipIcon.None);
        }

        void FillMenu()
        {
            // Compares references: every request is an object of its own, so a menu is built at
            // most once for each. Changing an open menu would pull entries away from under the
            // pointer; Closed calls this again.
            if (menu.Visible || filled == wanted) return;
            filled = wanted;
            var entries = (object[])wanted["menu"];
            var items = new ToolStripItem[entries.Length]; // complete before anything of the old menu goes
            for (int index = 0; index < entries.Length; index++)
                items[index] = ItemOf((Details)entries[index], wanted["revision"], index);
            // A copy, because an item that is disposed takes itself out of its menu, which would
            // disturb the loop. Clear alone removes items without disposing them, and an item does
            // not dispose its picture.
            var old = new ToolStripItem[menu.Items.Count];
            menu.Items.CopyTo(old, 0);
            menu.Items.Clear();
            foreach (ToolStripItem item in old)
            {
                if (item.Image != null) item.Image.Dispose();
                item.Dispose();
            }
            menu.Items.AddRange(items);
        }

        /// <summary>
        /// The index counts separators too, so it is the place in the list that the application
        /// sent. The revision says which list that was, in case a newer one is already on its way
        /// when the user clicks.
        /// </summary>
        ToolStripItem ItemOf(Details entry, object revision, int index)
        {
            if (!entry.ContainsKey("label")) return new ToolStripSeparator();
            // A lone "&" would underline the next letter.
            var item = new ToolStripMenuItem(((string)entry["label"]).Replace("&", "&&"));
            item.Enabled = (bool)entry["enabled"];
            // ForMenu has already brought the picture to its final size, and scaling it again
            // would blur it.
            item.ImageScaling = ToolStripItemImageScaling.None;
            if (entry.ContainsKey("picture")) item.Image = Pictures.ForMenu(entry["picture"]);
            // Text beside the label and nothing more: it does not make the keys work.
            if (entry.ContainsKey("shortcut")) item.ShortcutKeyDisplayString = (string)entry["shortcut"];
            item.Click += delegate
            {
                DesktopHelper.Say(new Details
                {
                    { "event", "tray.menu" }, { "tray", id }, { "revision", revision }, { "index", index }
                });
            };
            return item;
        }

        /// <summary>
        /// Texts that fit come back unchanged; of 70 characters with a length of 63, the first 63
        /// remain.
        /// </summary>
        static string Cut(string text, int length)
        {
            return text.Length <= length ? text : text.Substring(0, length);
        }
    }

    static class Pictures
    {
        /// A picture names a file or holds the content of one.
        static Bitmap Read(object picture)
        {
            var source = (Details)picture;
            // Reading the whole file closes it again at once, while a Bitmap opened from a path
            // keeps its file locked.
            byte[] content = source.ContainsKey("file")
                ? File.ReadAllBytes((string)source["file"])
                : Convert.FromBase64String((string)source["data"]);
            // The stream is not closed here, because a Bitmap needs its stream for as long as it
            // lives.
            return new Bitmap(new MemoryStream(content));
        }

        /// <summary>
        /// Stretches to exactly this size, whatever the proportions were. The caller disposes the
        /// result.
        /// </summary>
        static Bitmap Scale(Image picture, int width, int height)
        {
            var scaled = new Bitmap(width, height);
            using (Graphics canvas = Graphics.FromImage(scaled))
            {
                canvas.InterpolationMode = InterpolationMode.HighQualityBicubic;
                canvas.DrawImage(picture, 0, 0, width, height);
            }
            return scaled;
        }

        /// The caller destroys the icon.
        public static IntPtr IconOf(object picture, Size size)
        {
            // GetHicon makes an icon of its own, which outlives both bitmaps.
            using (Bitmap whole = Read(picture))
            using (Bitmap scaled = Scale(whole, size.Width, size.Height))
                return scaled.GetHicon();
        }

        /// At most 16 by 16, and larger where the screen shows everything larger.
        public static Bitmap ForMenu(object picture)
        {
            using (Bitmap whole = Read(picture))
            {
                // With small icons of 24 pixels, a picture 32 wide gives 16 * 24 / 16 = 24, and
                // one 8 wide gives 12. Multiplying first matters: 24 / 16 in whole numbers is 1,
                // and the scaling would be lost.
                int side = Math.Min(whole.Width, 16) * SystemInformation.SmallIconSize.Width / 16;
                return Scale(whole, side, side);
            }
        }
    }

    /// A message with buttons of our own, which the system's message box cannot have.
    static class Question
    {
        /// <summary>
        /// ShowDialog wants an object with a handle, and the owner may be a window of the browser,
        /// for which there is no Form here.
        /// </summary>
        sealed class Owner : IWin32Window
        {
            readonly IntPtr handle;
            public Owner(IntPtr handle) { this.handle = handle; }
            public IntPtr Handle { get { return handle; } }
        }

        static Icon IconOf(string kind)
        {
            if (kind == "error") return SystemIcons.Error;
            if (kind == "warning") return SystemIcons.Warning;
            return kind == "question" ? SystemIcons.Question : SystemIcons.Information;
        }

        /// <summary>
        /// Builds the form, waits for the user and returns the index of the pressed button. The
        /// waiting runs a message loop, so other requests are served meanwhile.
        /// </summary>
        public static object Ask(IntPtr owner, Details request)
        {
            var labels = (object[])request["buttons"];
            // Closing the form by its title bar presses no button and counts as the last one, just
            // as Escape does through CancelButton.
            int pressed = labels.Length - 1;
            using (var form = new Form())
            {
                form.Text = (string)request["title"];
                form.Font = SystemFonts.MessageBoxFont;
                form.FormBorderStyle = FormBorderStyle.FixedDialog;
                form.MinimizeBox = form.MaximizeBox = form.ShowInTaskbar = false;
                form.StartPosition = FormStartPosition.CenterParent;
                form.AutoSize = true;
                form.AutoSizeMode = AutoSizeMode.GrowAndShrink;

                var icon = new PictureBox();
                icon.SizeMode = PictureBoxSizeMode.AutoSize;
                icon.Image = IconOf((string)request["kind"]).ToBitmap();

                var text = new Label();
                text.AutoSize = true;
                // Long messages wrap at 28 line heights, which is 420 pixels for a font 15 high.
                // The 0 leaves the height unlimited.
                text.MaximumSize = new Size(form.Font.Height * 28, 0);
                text.Margin = new Padding(12, 6, 6, 18);
                // An "&" in the message is shown as it is and does not underline the next letter.
                text.UseMnemonic = false;
                text.Text = (string)request["message"];

                var buttons = new FlowLayoutPanel();
                buttons.AutoSize = true;
                buttons.AutoSizeMode = AutoSizeMode.GrowAndShrink;
                buttons.WrapContents = false;
                buttons.Anchor = AnchorStyles.Right;
                for (int each = 0; each < labels.Length; each++)
                {
                    // The loop has one variable for all passes, and every handler would see its
                    // final value. Each handler needs a number of its own.
                    int index = each;
                    var button = new Button();
                    button.AutoSize = true;
                    button.UseMnemonic = false;
                    button.Text = (string)labels[index];
                    button.DialogResult = DialogResult.OK; // closes the form
                    button.Click += delegate { pressed = index; };
                    buttons.Controls.Add(button);
                    // Enter presses the first button and Escape the last. A single button is both.
                    if (index == 0) form.AcceptButton = button;
                    if (index == labels.Length - 1) form.CancelButton = button;
                }

                var table = new TableLayoutPanel();
                table.AutoSize = true;
                table.AutoSizeMode = AutoSizeMode.GrowAndShrink;
                table.Padding = new Padding(12);
                table.ColumnCount = 2;
                table.Controls.Add(icon, 0, 0);
                table.Controls.Add(text, 1, 0);
                table.Controls.Add(buttons, 0, 1);
                table.SetColumnSpan(buttons, 2);
                form.Controls.Add(table);
                // A program in the background may see its form open behind other windows, so it
                // asks for the front once the form is there.
                form.Shown += delegate { Native.SetForegroundWindow(form.Handle); };
                form.ShowDialog(new Owner(owner));
            }
            return pressed;
        }
    }

    /// The browser's windows, which belong to another program.
    static class Windows
    {
        /// <summary>
        /// In the order of adoption, which is also the order in which OwnerOr looks through them.
        /// </summary>
        static readonly List<IntPtr> Adopted = new List<IntPtr>();
        /// <summary>
        /// In pixels of the screen, already scaled by SetMinimum.
        /// </summary>
        static readonly Dictionary<IntPtr, Size> Minimum = new Dictionary<IntPtr, Size>();
        /// Held here because Windows does not keep it from being collected.
        static readonly Native.WindowEvent Resized =
            delegate(IntPtr hook, uint what, IntPtr window, int item, int child, uint thread, uint time)
            {
                // The hook reports windows of every program. Enlarge passes over those without an
                // entry in Minimum.
                Enlarge(window);
            };
        /// <summary>
        /// The hook, zero until the first limit is set. One serves all windows.
        /// </summary>
        static IntPtr resizing;

        /// <summary>
        /// Turns the number from a request back into a handle. A window that was closed meanwhile
        /// gives an error that the application can read.
        /// </summary>
        public static IntPtr Of(Details request)
        {
            var window = new IntPtr(Convert.ToInt64(request["window"]));
            if (!Native.IsWindow(window)) throw new InvalidOperationException("The window is gone");
            return window;
        }

        /// The process and all below it: what was started may only have started the browser.
        static List<uint> Family(uint process)
        {
            var parents = new Dictionary<uint, uint>();
            IntPtr snapshot = Native.CreateToolhelp32Snapshot(2, 0); // TH32CS_SNAPPROCESS
            var entry = new Native.ProcessEntry();
            // Windows refuses to fill the structure unless it is told the size beforehand.
            entry.Size = (uint)Marshal.SizeOf(typeof(Native.ProcessEntry));
            for (bool more = Native.Process32First(snapshot, ref entry); more;
                more = Native.Process32Next(snapshot, ref entry))
                parents[entry.Process] = entry.Parent;
            Native.CloseHandle(snapshot);

            // The list grows while the loop walks along it. With 20 started by 10 and 30 by 20,
            // asking for 10 adds 20 and then 30. The first process may have ended already, since
            // its children still name it. Contains keeps a process that names itself as parent
            // from being added for ever.
            var family = new List<uint> { process };
            for (int member = 0; member < family.Count; member++)
                foreach (KeyValuePair<uint, uint> pair in parents)
                    if (pair.Value == family[member] && !family.Contains(pair.Key)) family.Add(pair.Key);
            return family;
        }

        /// <summary>
        /// Returns the first window of the family whose title begins with the given one, or null
        /// while there is none. The number is the one that Of accepts later.
        /// </summary>
        public static object Find(uint process, string title)
        {
            List<uint> family = Family(process);
            IntPtr found = IntPtr.Zero;
            Native.EnumWindows(delegate(IntPtr window, IntPtr nothing)
            {
                uint owner;
                Native.GetWindowThreadProcessId(window, out owner);
                // True goes on to the next window; false, further down, ends the search.
                if (!family.Contains(owner)) return true;
                var text = new StringBuilder(512);
                Native.GetWindowText(window, text, text.Capacity);
                // Some browsers add their own name.
                if (!text.ToString().StartsWith(title, StringComparison.Ordinal)) return true;
                found = window;
                return false;
            }, IntPtr.Zero);
            return found == IntPtr.Zero ? null : (object)found.ToInt64();
        }

        /// Dialogs belong to this window from now on. A file dialog keeps its owner from being used, also when this
        /// program died over it: that ends here.
        public static void Adopt(IntPtr window)
        {
            // Asking twice adds no second entry but still enables the window again.
            if (!Adopted.Contains(window)) Adopted.Add(window);
            Native.EnableWindow(window, true);
        }

        /// <summary>
        /// Prefers the adopted window in front, then the first one that can be seen. A hidden or
        /// minimized owner would take its dialog out of sight, so the fallback is used instead.
        /// </summary>
        public static IntPtr OwnerOr(IntPtr other)
        {
            IntPtr front = Native.GetForegroundWindow();
            if (Adopted.Contains(front)) return front;
            foreach (IntPtr window in Adopted)
                if (Native.IsWindowVisible(window) && !Native.IsIconic(window)) return window;
            return other;
        }

        public static void Show(IntPtr window)
        {
            // A minimized window needs restoring. For any other, SW_SHOW keeps its size, where
            // SW_RESTORE would undo a maximized one.
            Native.ShowWindow(window, Native.IsIconic(window) ? 9 : 5); // SW_RESTORE, SW_SHOW
            if (Native.SetForegroundWindow(window)) return;
            // Only the program that the user works with may pass the keyboard on. Raising a window is always allowed.
            const uint stay = 0x0001 | 0x0002 | 0x0010; // SWP_NOSIZE, SWP_NOMOVE, SWP_NOACTIVATE
            // Up among the topmost windows and straight back: it ends above the ordinary ones
            // without staying over them for good.
            Native.SetWindowPos(window, new IntPtr(-1), 0, 0, 0, 0, stay); // HWND_TOPMOST
            Native.SetWindowPos(window, new IntPtr(-2), 0, 0, 0, 0, stay); // HWND_NOTOPMOST
        }

        /// The icons stay: the window draws with them until it is given others, and then they are few.
        public static void SetIcon(IntPtr window, object picture)
        {
            const uint setIcon = 0x0080; // WM_SETICON, 0 for the small icon and 1 for the large one
            IntPtr small = Pictures.IconOf(picture, SystemInformation.SmallIconSize);
            IntPtr large = Pictures.IconOf(picture, SystemInformation.IconSize);
            // Posted, not sent: a browser that does not respond cannot stop this thread.
            Native.PostMessage(window, setIcon, new IntPtr(0), small);
            Native.PostMessage(window, setIcon, new IntPtr(1), large);
        }

        /// A limit can only be set from within the browser. From here, a window that the user has made too small grows
        /// back when the mouse lets go.
        public static void SetMinimum(IntPtr window, int width, int height)
        {
            // The request counts in units of 96 to the inch. On a screen with 144, a width of 800
            // becomes 1200 pixels.
            using (Graphics screen = Graphics.FromHwnd(IntPtr.Zero))
                Minimum[window] = new Size((int)(width * screen.DpiX / 96), (int)(height * screen.DpiY / 96));
            if (resizing == IntPtr.Zero) // EVENT_SYSTEM_MOVESIZEEND
                resizing = Native.SetWinEventHook(0x000B, 0x000B, IntPtr.Zero, Resized, 0, 0, 0);
            // The window may be too small already, and the hook would notice only after the next
            // move.
            Enlarge(window);
        }

        static void Enlarge(IntPtr window)
        {
            Size least;
            Native.Rectangle now;
            // A minimized window has a rectangle that says nothing of its real size.
            if (!Minimum.TryGetValue(window, out least) || Native.IsIconic(window)) return;
            if (!Native.GetWindowRect(window, out now)) return;
            int width = now.Right - now.Left;
            int height = now.Bottom - now.Top;
            if (width >= least.Width && height >= least.Height) return;
            // Each side grows on its own: with a least size of 1200 by 900, a window of 1000 by
            // 1000 becomes 1200 by 1000. The upper left corner stays, and the last flag avoids
            // waiting for the other program.
            Native.SetWindowPos(
                window, IntPtr.Zero, 0, 0, Math.Max(width, least.Width), Math.Max(height, least.Height),
                0x0002 | 0x0004 | 0x0010 | 0x4000); // SWP_NOMOVE, SWP_NOZORDER, SWP_NOACTIVATE, SWP_ASYNCWINDOWPOS
        }
    }

    /// The system's dialog for files and folders. Windows Forms has it for files only.
    static class FileChooser
    {
        const int Cancelled = unchecked((int)0x800704C7); // ERROR_CANCELLED
        const uint NoChangeDir = 0x8, PickFolders = 0x20, ForceFileSystem = 0x40, AllowMultiSelect = 0x200,
            PathMustExist = 0x800, FileMustExist = 0x1000;

        /// <summary>
        /// Sets the dialog up, waits for the user and returns the chosen paths, an empty list when
        /// the user cancels. Any other failure is thrown and reaches the application as an error.
        /// </summary>
        public static object Choose(IntPtr owner, Details request)
        {
            var dialog = (IFileOpenDialog)new FileOpenDialog();
            var filters = (object[])request["filters"];
            // One dialog cannot offer both. Whoever names kinds of files is after a file.
            var kind = (string)request["kind"];
            // For "fileOrFolder", an empty list of filters gives a folder dialog, and a single
            // filter is enough for a file dialog.
            bool folders = kind == "folder" || (kind == "fileOrFolder" && filters.Length == 0);
            dialog.SetOptions(
                NoChangeDir | ForceFileSystem | PathMustExist | (folders ? PickFolders : FileMustExist)
                | ((bool)request["multiple"] ? AllowMultiSelect : 0));
            dialog.SetTitle((string)request["title"]);
            if (request.ContainsKey("button")) dialog.SetOkButtonLabel((string)request["button"]);
            // A start folder that no longer exists is passed over, as turning it into a shell item
            // would throw.
            if (request.ContainsKey("startIn") && Directory.Exists((string)request["startIn"]))
            {
                Guid shellItem = typeof(IShellItem).GUID;
                dialog.SetFolder(
                    Native.SHCreateItemFromParsingName((string)request["startIn"], IntPtr.Zero, ref shellItem));
            }
            // Kinds of files mean nothing to a dialog that picks folders.
            if (!folders && filters.Length > 0)
            {
                var types = new FileType[filters.Length];
                for (int each = 0; each < filters.Length; each++)
                {
                    var filter = (Details)filters[each];
                    types[each].Name = (string)filter["name"];
                    types[each].Pattern = (string)filter["pattern"];
                }
                dialog.SetFileTypes((uint)types.Length, types);
            }

            // Show hands back its result code, because cancelling is an ordinary outcome here and
            // should not arrive as an exception.
            int result = dialog.Show(owner);
            if (result == Cancelled) return new string[0];
            Marshal.ThrowExceptionForHR(result);
            // Serves one choice as well as several: a single file is a list of one.
            IShellItemArray items = dialog.GetResults();
            var paths = new string[items.GetCount()];
            for (uint each = 0; each < paths.Length; each++)
                paths[each] = items.GetItemAt(each).GetDisplayName(0x80058000); // SIGDN_FILESYSPATH
            return paths;
        }
    }

    static class Shortcut
    {
        /// <summary>
        /// The link object reads its file through a second interface, IPersistFile. Both casts
        /// reach the same object, so what Load brings in is what IShellLink then shows.
        /// </summary>
        static IShellLink Open(string path, int mode)
        {
            var link = (IShellLink)new ShellLink();
            ((System.Runtime.InteropServices.ComTypes.IPersistFile)link).Load(path, mode);
            return link;
        }

        /// <summary>
        /// Takes the target and icon as stored in the file, without searching for a target that has
        /// moved.
        /// </summary>
        public static object Read(string path)
        {
            IShellLink link = Open(path, 0); // STGM_READ
            var target = new StringBuilder(1024);
            link.GetPath(target, target.Capacity, IntPtr.Zero, 0);
            var icon = new StringBuilder(1024);
            int index;
            link.GetIconLocation(icon, icon.Capacity, out index);
            return new Details { { "target", target.ToString() }, { "icon", icon.ToString() }, { "index", index } };
        }

        /// Everything else in the file stays as it is.
        public static void SetIcon(string path, string icon, int index)
        {
            // Opened for writing too, because Save goes to the same path.
            IShellLink link = Open(path, 2); // STGM_READWRITE
            link.SetIconLocation(icon, index);
            ((System.Runtime.InteropServices.ComTypes.IPersistFile)link).Save(path, true);
        }
    }

    /// <summary>
    /// Has no members: creating it makes the system's object, and the cast to the interface gives
    /// access to the methods.
    /// </summary>
    [ComImport, Guid("DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7")]
    class FileOpenDialog { }

    [ComImport, Guid("00021401-0000-0000-C000-000000000046")]
    class ShellLink { }

    /// <summary>
    /// Laid out for the system, which reads an array of such pairs: first the name, then the
    /// pattern. Swapping the fields would swap their meaning.
    /// </summary>
    [StructLayout(LayoutKind.Sequential)]
    struct FileType
    {
        [MarshalAs(UnmanagedType.LPWStr)] public string Name;
        [MarshalAs(UnmanagedType.LPWStr)] public string Pattern;
    }

    // The order of the methods is the interface. Those with a number are never called and only keep the place.

    [ComImport, Guid("D57C7288-D4AD-4768-BE02-9D969532D960"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
    interface IFileOpenDialog
    {
        /// <summary>
        /// Keeps the result code as the return value. The other methods turn a failing code into an
        /// exception.
        /// </summary>
        [PreserveSig] int Show(IntPtr owner);
        void SetFileTypes(uint count, [In, MarshalAs(UnmanagedType.LPArray)] FileType[] types);
        void SetFileTypeIndex2();
        void GetFileTypeIndex3();
        void Advise4();
        void Unadvise5();
        void SetOptions(uint options);
        void GetOptions7();
        void SetDefaultFolder8();
        void SetFolder(IShellItem folder);
        void GetFolder10();
        void GetCurrentSelection11();
        void SetFileName12();
        void GetFileName13();
        void SetTitle([MarshalAs(UnmanagedType.LPWStr)] string title);
        void SetOkButtonLabel([MarshalAs(UnmanagedType.LPWStr)] string label);
        void SetFileNameLabel16();
        void GetResult17();
        void AddPlace18();
        void SetDefaultExtension19();
        void Close20();
        void SetClientGuid21();
        void ClearClientData22();
        void SetFilter23();
        /// <summary>
        /// The last method in use. What the system's interface has after it can be left out, since
        /// no place behind it matters.
        /// </summary>
        IShellItemArray GetResults();
    }

    [ComImport, Guid("43826D1E-E718-42EE-BC55-A1E261C37BFE"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
    interface IShellItem
    {
        void BindToHandler0();
        void GetParent1();
        /// <summary>
        /// The text is allocated by the system, and the marshaller copies it into a string and
        /// frees it.
        /// </summary>
        [return: MarshalAs(UnmanagedType.LPWStr)] string GetDisplayName(uint kind);
    }

    [ComImport, Guid("B63EA76D-1F85-456F-A19C-48159EFA858B"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
    interface IShellItemArray
    {
        void BindToHandler0();
        void GetPropertyStore1();
        void GetPropertyDescriptionList2();
        void GetAttributes3();
        uint GetCount();
        IShellItem GetItemAt(uint index);
    }

    [ComImport, Guid("000214F9-0000-0000-C000-000000000046"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
    interface IShellLink
    {
        void GetPath([Out, MarshalAs(UnmanagedType.LPWStr)] StringBuilder path, int length, IntPtr data, uint flags);
        void GetIDList1();
        void SetIDList2();
        void GetDescription3();
        void SetDescription4();
        void GetWorkingDirectory5();
        void SetWorkingDirectory6();
        void GetArguments7();
        void SetArguments8();
        void GetHotkey9();
        void SetHotkey10();
        void GetShowCmd11();
        void SetShowCmd12();
        void GetIconLocation([Out, MarshalAs(UnmanagedType.LPWStr)] StringBuilder path, int length, out int index);
        void SetIconLocation([MarshalAs(UnmanagedType.LPWStr)] string path, int index);
    }

    /// <summary>
    /// The functions of Windows as they are called from above. Types and order of the parameters
    /// must match the system's, since nothing checks them at compile time.
    /// </summary>
    static class Native
    {
        public delegate bool EachWindow(IntPtr window, IntPtr nothing);
        public delegate void WindowEvent(
            IntPtr hook, uint what, IntPtr window, int item, int child, uint thread, uint time);

        [StructLayout(LayoutKind.Sequential)]
        public struct Rectangle { public int Left, Top, Right, Bottom; }

        [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
        public struct ProcessEntry
        {
            /// <summary>
            /// The order and width of the fields are those of the system. Heap is as wide as a
            /// pointer, so the size differs between 32 and 64 bits and is measured with
            /// Marshal.SizeOf.
            /// </summary>
            public uint Size, Usage, Process;
            public IntPtr Heap;
            public uint Module, Threads, Parent;
            public int Priority;
            public uint Flags;
            /// <summary>
            /// The name lies within the structure itself and counts towards its size, although
            /// nothing here reads it.
            /// </summary>
            [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 260)] public string File;
        }

        [DllImport("user32.dll")] public static extern bool SetProcessDPIAware();
        [DllImport("user32.dll")] public static extern bool ShowWindow(IntPtr window, int how);
        [DllImport("user32.dll")] public static extern bool IsWindow(IntPtr window);
        [DllImport("user32.dll")] public static extern bool IsWindowVisible(IntPtr window);
        [DllImport("user32.dll")] public static extern bool IsIconic(IntPtr window);
        [DllImport("user32.dll")] public static extern bool EnableWindow(IntPtr window, bool enabled);
        [DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
        [DllImport("user32.dll")] public static extern bool SetForegroundWindow(IntPtr window);
        [DllImport("user32.dll")] public static extern bool GetWindowRect(IntPtr window, out Rectangle rectangle);
        [DllImport("user32.dll")] public static extern bool SetWindowPos(
            IntPtr window, IntPtr after, int x, int y, int width, int height, uint flags);
        [DllImport("user32.dll")] public static extern bool EnumWindows(EachWindow each, IntPtr nothing);
        [DllImport("user32.dll")] public static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
        [DllImport("user32.dll", CharSet = CharSet.Unicode)] public static extern int GetWindowText(
            IntPtr window, StringBuilder text, int length);
        [DllImport("user32.dll", CharSet = CharSet.Unicode)] public static extern bool PostMessage(
            IntPtr window, uint message, IntPtr first, IntPtr second);
        [DllImport("user32.dll")] public static extern bool DestroyIcon(IntPtr icon);
        [DllImport("user32.dll")] public static extern IntPtr SetWinEventHook(
            uint from, uint to, IntPtr module, WindowEvent handler, uint process, uint thread, uint flags);
        [DllImport("user32.dll")] public static extern IntPtr RegisterSuspendResumeNotification(
            IntPtr window, uint flags);
        [DllImport("wtsapi32.dll")] public static extern bool WTSRegisterSessionNotification(
            IntPtr window, uint flags);
        [DllImport("user32.dll", CharSet = CharSet.Unicode)] public static extern bool ShutdownBlockReasonCreate(
            IntPtr window, string reason);
        [DllImport("kernel32.dll")] public static extern bool SetProcessShutdownParameters(uint level, uint flags);

        [DllImport("kernel32.dll")] public static extern IntPtr CreateToolhelp32Snapshot(uint what, uint process);
        /// <summary>
        /// The name without W belongs to the variant for narrow characters, whose structure is
        /// shorter.
        /// </summary>
        [DllImport("kernel32.dll", CharSet = CharSet.Unicode, EntryPoint = "Process32FirstW")]
        public static extern bool Process32First(IntPtr snapshot, ref ProcessEntry entry);
        [DllImport("kernel32.dll", CharSet = CharSet.Unicode, EntryPoint = "Process32NextW")]
        public static extern bool Process32Next(IntPtr snapshot, ref ProcessEntry entry);
        [DllImport("kernel32.dll")] public static extern bool CloseHandle(IntPtr handle);

        /// <summary>
        /// PreserveSig = false turns a failing result code into an exception and makes the item the
        /// return value.
        /// </summary>
        [DllImport("shell32.dll", CharSet = CharSet.Unicode, PreserveSig = false)]
        [return: MarshalAs(UnmanagedType.Interface)]
        public static extern IShellItem SHCreateItemFromParsingName(string path, IntPtr context, ref Guid kind);
    }
}
