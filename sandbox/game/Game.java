import java.io.BufferedReader;
import java.io.ByteArrayOutputStream;
import java.io.DataInputStream;
import java.io.DataOutputStream;
import java.io.File;
import java.io.FileInputStream;
import java.io.FileNotFoundException;
import java.io.FileOutputStream;
import java.io.IOException;
import java.io.InputStream;
import java.io.InputStreamReader;
import java.io.OutputStream;
import java.io.RandomAccessFile;
import java.net.DatagramPacket;
import java.net.DatagramSocket;
import java.net.InetSocketAddress;
import java.net.ServerSocket;
import java.net.Socket;
import java.net.URI;
import java.nio.channels.OverlappingFileLockException;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.NoSuchFileException;
import java.text.SimpleDateFormat;
import java.util.ArrayList;
import java.util.Date;
import java.util.List;
import java.util.Map;
import java.util.Properties;
import java.util.TreeMap;
import java.util.UUID;
import java.util.concurrent.locks.LockSupport;
import java.util.regex.Matcher;
import java.util.regex.Pattern;
import java.util.zip.GZIPOutputStream;
import java.util.zip.ZipFile;

/**
 * A stand-in for the game server: it has the console, files, port and behaviour of a real one, but no world to play
 * in. `stand-in.properties` in its folder configures delays and faults; index.ts beside this file describes the
 * settings.
 *
 * Besides the game's own commands it accepts "join NAME ADDRESS" (without an address: from the same network), "leave
 * NAME", "burst COUNT" (prints that number of lines at once), "write HEX" (prints those bytes) and "exit CODE" (ends
 * at once, like a crash).
 */
public final class Game {
  final boolean isBedrock;
  final Properties manners = load("stand-in.properties");
  final Properties properties = load("server.properties");
  final Map<String, String> players = new TreeMap<>();
  /** The players' addresses by name. */
  final Map<String, String> addresses = new TreeMap<>();
  final PlayerLists lists = new PlayerLists(this);
  final File world;
  final OutputStream log;
  /** The imitated server, such as "paper-1.12.2-1620.jar". Its version decides about output and behaviour. */
  final String kind;
  final String version;
  boolean saves = true;
  int port;
  /** The player limit of a Bedrock server. */
  int places = Integer.MAX_VALUE;
  /** Whether games outside this network can learn the server's address. */
  boolean isFoundOutside = true;
  /** Operators of a Bedrock server, read at its start and on command. */
  final PlayerLists.Rows operators = new PlayerLists.Rows("permissions.json", "xuid");

  Game(String[] arguments) throws Exception {
    isBedrock = arguments.length > 0 && arguments[0].equals("bedrock");
    kind = manners.getProperty("version", arguments.length > 1 ? arguments[1] : nameOfJar());
    Matcher found = Pattern.compile("\\d+(\\.\\d+)+").matcher(kind);
    version = found.find() ? found.group() : "1.21.1";
    String name = properties.getProperty("level-name", isBedrock ? "Bedrock level" : "world");
    world = new File(isBedrock ? new File("worlds") : new File("."), name);
    log = isBedrock ? new ByteArrayOutputStream() : openLog();
  }

  public static void main(String[] arguments) throws Exception {
    new Game(arguments).run();
  }

  /** Server jars of the sandbox have a comment that names them; game.jar in the project has none. */
  static String nameOfJar() throws Exception {
    URI place = Game.class.getProtectionDomain().getCodeSource().getLocation().toURI();
    File own = new File(place);
    return nameOf(own.getName().equals("quilt-server-launch.jar") ? new File("server.jar") : own);
  }

  static String nameOf(File file) throws IOException {
    try (ZipFile jar = new ZipFile(file)) {
      return jar.getComment() == null ? "" : jar.getComment();
    } catch (FileNotFoundException | NoSuchFileException elsewhere) {
      return "";
    }
  }

  boolean isBefore(int major, int minor) {
    String[] numbers = version.replaceFirst("^1\\.(?=[2-9][6-9]\\.)", "").split("\\.");
    int difference = Integer.parseInt(numbers[0]) - major;
    return difference < 0 || difference == 0 && Integer.parseInt(numbers[1]) < minor;
  }

  static Properties load(String name) {
    Properties loaded = new Properties();
    try (InputStream in = new FileInputStream(name)) {
      loaded.load(new InputStreamReader(in, StandardCharsets.UTF_8));
    } catch (IOException missing) {
      // Without the file, all settings have their defaults.
    }
    return loaded;
  }

  /** The log of the previous run is archived under its date. */
  static OutputStream openLog() throws IOException {
    File folder = new File("logs");
    File latest = new File(folder, "latest.log");
    folder.mkdirs();
    if (latest.exists()) {
      String day = new SimpleDateFormat("yyyy-MM-dd").format(new Date(latest.lastModified()));
      int number = 1;
      while (new File(folder, day + "-" + number + ".log.gz").exists()) number++;
      File packed = new File(folder, day + "-" + number + ".log.gz");
      try (OutputStream out = new GZIPOutputStream(new FileOutputStream(packed))) {
        Files.copy(latest.toPath(), out);
      }
    }
    return new FileOutputStream(latest);
  }

  void run() throws Exception {
    String crash = manners.getProperty("crash");
    if (crash != null) {
      System.err.println(crash);
      System.exit(1);
    }
    BufferedReader console = new BufferedReader(new InputStreamReader(System.in, StandardCharsets.UTF_8));
    ask(console);
    if (isBedrock) startBedrock();
    else if (!startJava()) return;
    Runtime.getRuntime().addShutdownHook(new Thread(this::end, "Server Shutdown Thread"));
    serve(Game::endWithFolder);
    for (String line; (line = console.readLine()) != null; ) {
      if (line.equals("stop")) {
        if (manners.getProperty("ignores") != null) continue;
        if (isBedrock) say("Server stop requested.");
        else say("Stopping the server");
        System.exit(0);
      }
      obey(line.trim());
    }
    Thread.sleep(Long.MAX_VALUE); // a closed console does not end the game
  }

  /** Some loaders and scripts ask a question before they continue. */
  void ask(BufferedReader console) throws IOException {
    String question = manners.getProperty("asks");
    if (question == null) return;
    write(question.getBytes(StandardCharsets.UTF_8));
    String answer = console.readLine();
    System.out.println("\nAnswered \"" + answer + "\"");
  }

  boolean startJava() throws Exception {
    if (kind.startsWith("paper") && isBefore(1, 13) && !new File("cache/mojang_" + version + ".jar").exists()) {
      System.err.println("Downloading vanilla jar...\nFailed to download vanilla jar");
      System.exit(1);
    }
    long begin = System.currentTimeMillis();
    System.out.println("Starting net.minecraft.server.Main");
    Matcher snapshot = Pattern.compile("\\d\\dw\\d\\d\\w+|[\\d.]+-snapshot-\\d+").matcher(kind);
    String name = snapshot.find() ? snapshot.group().replace("-snapshot-", " Snapshot ") : version;
    say("Starting minecraft server version " + name);
    say("Loading properties");
    if (!load("eula.txt").getProperty("eula", "").equals("true")) {
      say("WARN", "Failed to load eula.txt");
      say("You need to agree to the EULA in order to run the server. Go to eula.txt for more info.");
      return false;
    }
    lists.read();
    say("Default game type: SURVIVAL");
    world.mkdirs();
    lockWorld();
    ServerSocket socket = new ServerSocket();
    try {
      socket.bind(new InetSocketAddress(Integer.parseInt(properties.getProperty("server-port", "25565"))));
    } catch (IOException taken) {
      say("WARN", "**** FAILED TO BIND TO PORT!");
      say("WARN", "The exception was: java.net.BindException: Address already in use: bind");
      say("WARN", "Perhaps a server is already running on that port?");
      return false;
    }
    port = socket.getLocalPort();
    say("Starting Minecraft server on *:" + port);
    say("Preparing level \"" + world.getName() + "\"");
    say("Preparing start region for dimension minecraft:overworld");
    load();
    say("Preparing spawn area: 100%");
    serve(() -> {
      Socket client = socket.accept();
      serve(() -> answerPing(client));
    });
    say(String.format("Done (%.3fs)! For help, type \"help\"", (System.currentTimeMillis() - begin) / 1000.0));
    return true;
  }

  void startBedrock() throws Exception {
    System.out.println("NO LOG FILE! - setting up server logging...");
    say("Starting Server");
    say("Version: " + version);
    say("Level Name: " + world.getName());
    say("Game mode: 0 Survival");
    say("Difficulty: 1 EASY");
    say("Opening level 'worlds/" + world.getName() + "/db'");
    new File(world, "db").mkdirs();
    operators.read();
    load();
    boolean speaksNetherNet = !isBefore(26, 50) && "nethernet".equals(properties.getProperty("transport"));
    try {
      int wanted = Integer.parseInt(properties.getProperty("server-port", "19132"));
      if (speaksNetherNet) listenForNetherNet(wanted);
      else listenForRakNet(wanted);
    } catch (IOException taken) {
      say("ERROR", "Network port occupied, can't start server.");
      System.exit(1);
    }
    // Games of these versions support only NetherNet.
    if (!speaksNetherNet && !isBefore(26, 60)) places = 0;
    say("IPv4 supported, port: " + port + ": Used for gameplay and LAN discovery");
    say("Server started.");
  }

  void listenForRakNet(int wanted) throws IOException {
    DatagramSocket socket = new DatagramSocket(wanted);
    port = socket.getLocalPort();
    serve(() -> answerUnconnectedPing(socket));
  }

  /** Games connect over TCP first, and then each player gets a UDP port. */
  void listenForNetherNet(int wanted) throws IOException {
    ServerSocket socket = new ServerSocket(wanted);
    port = socket.getLocalPort();
    serve(() -> socket.accept().close());
    if (wanted == 0) return;
    String[] parts = properties.getProperty("server-udp-ports", "0-0").split(":");
    isFoundOutside = parts.length > 1;
    String[] range = parts[parts.length - 1].split("-");
    int first = Integer.parseInt(range[0]);
    places = first == 0 ? 0 : Integer.parseInt(range[1]) - first + 1;
    for (int place = 0; place < places; place++) new DatagramSocket(first + place);
  }

  void load() throws InterruptedException {
    Thread.sleep(Long.parseLong(manners.getProperty("startMs", "0")));
  }

  /** Two games would destroy a shared world, so the second one ends here. */
  void lockWorld() throws IOException {
    RandomAccessFile file = new RandomAccessFile(new File(world, "session.lock"), "rw");
    file.write("\u2603".getBytes(StandardCharsets.UTF_8));
    boolean isFree;
    try {
      isFree = file.getChannel().tryLock() != null;
    } catch (OverlappingFileLockException ours) {
      isFree = false;
    }
    if (isFree) return;
    say("ERROR", "Failed to start the minecraft server");
    System.err.println(
        "net.minecraft.util.DirectoryLock$LockException: " + world.getAbsolutePath()
            + "/session.lock: already locked (possibly by other Minecraft instance?)");
    System.exit(1);
  }

  /** Runs on "stop" and on a signal, and saves everything before the game ends. */
  void end() {
    try {
      if ("everything".equals(manners.getProperty("ignores"))) Thread.sleep(Long.MAX_VALUE);
      say(isBedrock ? "Stopping server..." : "Stopping server");
      if (!isBedrock) say("Saving worlds");
      long until = System.currentTimeMillis() + Long.parseLong(manners.getProperty("saveMs", "0"));
      for (int part = 1; System.currentTimeMillis() < until; part++) {
        say("Saving chunks, part " + part);
        Thread.sleep(Math.min(200, Math.max(1, until - System.currentTimeMillis())));
      }
      save();
      if (isBedrock) System.out.println("Quit correctly");
      else say("ThreadedAnvilChunkStorage: All dimensions are saved");
    } catch (IOException | InterruptedException error) {
      error.printStackTrace();
    }
  }

  synchronized void save() throws IOException {
    if (isBedrock) {
      Files.write(new File(world, "db/CURRENT").toPath(), "MANIFEST-000001\n".getBytes(StandardCharsets.UTF_8));
      return;
    }
    try (DataOutputStream out =
        new DataOutputStream(new GZIPOutputStream(new FileOutputStream(new File(world, "level.dat"))))) {
      tag(out, 10, "");
      tag(out, 10, "Data");
      tag(out, 8, "LevelName");
      out.writeUTF(world.getName());
      tag(out, 4, "LastPlayed");
      out.writeLong(System.currentTimeMillis());
      out.writeShort(0); // ends both compound tags
    }
  }

  static void tag(DataOutputStream out, int type, String name) throws IOException {
    out.writeByte(type);
    out.writeUTF(name);
  }

  void obey(String typed) throws IOException {
    boolean isPaper = kind.startsWith("paper");
    String line = isPaper ? typed.replaceFirst("^minecraft:", "") : typed;
    String[] words = line.split(" ", 2);
    String rest = words.length > 1 ? words[1] : "";
    switch (words[0]) {
      case "":
        return;
      case "join":
        join(rest);
        return;
      case "leave":
        leave(rest);
        return;
      case "burst":
        String begin = format("INFO", "Line ");
        StringBuilder lines = new StringBuilder();
        for (int number = 1, count = Integer.parseInt(rest); number <= count; number++) {
          lines.append(begin).append(number).append(" of a burst, as long as lines usually are\n");
        }
        write(lines.toString().getBytes(StandardCharsets.UTF_8));
        return;
      case "write":
        byte[] bytes = new byte[rest.length() / 2];
        for (int i = 0; i < bytes.length; i++) {
          bytes[i] = (byte) Integer.parseInt(rest.substring(2 * i, 2 * i + 2), 16);
        }
        write(bytes);
        return;
      case "exit":
        Runtime.getRuntime().halt(Integer.parseInt(rest));
        return;
      case "list":
        if (new File("plugins/EssentialsX.jar").exists() && line.equals(typed)) {
          say("There are " + players.size() + " out of maximum 20 players online.");
          say("default: " + String.join(", ", players.keySet()));
          return;
        }
        list();
        return;
      case "say":
        say(isBedrock ? "[Server] " + rest : "[Not Secure] [Server] " + rest);
        return;
      default:
        boolean isKnown = isBedrock ? obeyBedrock(line) : obeyJava(line, rest);
        if (isKnown) return;
        say(isBedrock ? "Unknown command: " + words[0] + "." : "Unknown or incomplete command, see below for error");
        if (!isBedrock) say(line + "<--[HERE]");
    }
  }

  boolean obeyJava(String line, String rest) throws IOException {
    if (line.equals("save-all") || line.equals("save-all flush")) {
      say(isBefore(1, 13) ? "Saving..." : "Saving the game (this may take a moment!)");
      if (line.endsWith("flush") && isBefore(1, 10)) LockSupport.park(); // these versions never continue
      save();
      say(isBefore(1, 13) ? "Saved the world" : "Saved the game");
    } else if (line.equals("save-off") || line.equals("save-on")) {
      boolean wanted = line.equals("save-on");
      if (saves == wanted) say("Saving is already turned " + (wanted ? "on" : "off"));
      else say("Automatic saving is now " + (wanted ? "enabled" : "disabled"));
      saves = wanted;
    } else {
      return lists.obey(line.split(" ")[0], rest);
    }
    return true;
  }

  boolean obeyBedrock(String line) throws IOException {
    if (line.equals("save hold")) {
      save();
      saves = false;
      System.out.println("Saving...");
    } else if (line.equals("save query")) {
      if (saves) return false;
      System.out.println("Data saved. Files are now ready to be copied.");
      List<String> files = new ArrayList<>();
      for (File file : new File(world, "db").listFiles()) {
        files.add(world.getName() + "/db/" + file.getName() + ":" + file.length());
      }
      System.out.println(String.join(", ", files));
    } else if (line.equals("save resume")) {
      saves = true;
      System.out.println("Changes to the world are resumed.");
    } else if (line.matches("(de)?op .+")) {
      String name = line.substring(line.indexOf(' ') + 1).replace("\"", "");
      boolean isGiven = line.startsWith("op");
      if (!players.containsKey(name)) say("No targets matched selector"); // only online players can be kicked
      else if (isGiven) operators.add(operator(name));
      else operators.remove(xuid(name));
      if (players.containsKey(name)) say((isGiven ? "Opped: " : "De-opped: ") + name);
    } else if (line.equals("permission reload")) {
      operators.read();
      say("Permissions reloaded from file.");
    } else if (line.equals("allowlist reload")) {
      say("Allowlist reloaded from file.");
    } else if (line.equals("permission list")) {
      say("Operators: " + String.join(", ", operators.values("xuid")));
    } else if (line.startsWith("kick ")) {
      Matcher kick = Pattern.compile("kick (?:\"([^\"]+)\"|(\\S+)) ?(.*)").matcher(line);
      if (!kick.matches()) return false;
      String name = kick.group(1) == null ? kick.group(2) : kick.group(1);
      String reason = kick.group(3).isEmpty() ? "" : ": '" + kick.group(3) + "'";
      say(players.containsKey(name) ? "Kicked " + name + " from the game" + reason : "Could not find player " + name);
      disconnect(name, "");
    } else {
      return false;
    }
    return true;
  }

  void join(String guest) throws IOException {
    if (isBedrock) {
      String player = guest.replaceFirst(" \\d+(\\.\\d+){3}$", "");
      boolean isOutside = !player.equals(guest);
      if (players.size() >= places || isOutside && !isFoundOutside) return;
      players.put(player, xuid(player));
      say("Player connected: " + player + ", xuid: " + xuid(player));
      return;
    }
    String name = guest.replaceFirst(" [\\d.]+$", "");
    String address = name.equals(guest) ? "127.0.0.1" : guest.substring(name.length() + 1);
    say("User Authenticator #1", "INFO", "UUID of player " + name + " is " + uuid(name));
    String refusal = lists.refusal(name, address);
    if (refusal != null) {
      say("Disconnecting " + name + " (/" + address + ":50000): " + refusal);
      return;
    }
    lists.remember(name);
    players.put(name, uuid(name));
    addresses.put(name, address);
    say(name + "[/" + address + ":50000] logged in with entity id 1 at (0.5, 64.0, 0.5)");
    say(name + " joined the game");
  }

  static Map<String, String> operator(String name) {
    Map<String, String> row = new TreeMap<>();
    row.put("permission", "\"operator\"");
    row.put("xuid", '"' + xuid(name) + '"');
    return row;
  }

  void leave(String name) {
    disconnect(name, "Disconnected");
  }

  void disconnect(String name, String reason) {
    if (players.remove(name) == null) return;
    if (isBedrock) {
      say("Player disconnected: " + name + ", xuid: " + xuid(name) + ", pfid: 0");
    } else {
      addresses.remove(name);
      say(name + " lost connection: " + reason);
      say(name + " left the game");
      savePlayer(name);
    }
  }

  void savePlayer(String name) {
    File folder = new File(world, "playerdata");
    folder.mkdirs();
    try {
      Files.write(new File(folder, uuid(name) + ".dat").toPath(), name.getBytes(StandardCharsets.UTF_8));
    } catch (IOException gone) {
      say("WARN", "Failed to save player data for " + name);
    }
  }

  void list() {
    String max = properties.getProperty("max-players", isBedrock ? "10" : "20");
    String names = String.join(", ", players.keySet());
    if (isBedrock) System.out.println("There are " + players.size() + "/" + max + " players online:\n" + names);
    else if (isBefore(1, 13)) say("There are " + players.size() + "/" + max + " players online:\n" + names);
    else say("There are " + players.size() + " of a max of " + max + " players online: " + names);
  }

  /** The id of a Bedrock player with Floodgate, of an account, or in offline mode the one made from the name. */
  String uuid(String name) {
    if (name.startsWith(".")) return String.format("00000000-0000-0000-0009-%012x", name.hashCode() & 0xffffffffL);
    boolean isOffline = properties.getProperty("online-mode", "true").equals("false");
    return isOffline ? offlineId(name) : accountId(name.toLowerCase());
  }

  static String offlineId(String name) {
    return UUID.nameUUIDFromBytes(("OfflinePlayer:" + name).getBytes(StandardCharsets.UTF_8)).toString();
  }

  /** The same as in stand-ins/player-id.ts. */
  static String accountId(String name) {
    if (name.equals("mara")) return "01234567-89ab-cdef-0123-456789abcdef";
    if (name.equals("ilja")) return "fedcba98-7654-3210-fedc-ba9876543210";
    return offlineId(name).replaceFirst("(?<=^.{14})3", "4");
  }

  static String xuid(String name) {
    return "25354" + String.format("%011d", name.hashCode() & 0xffffffffL);
  }

  void say(String text) {
    say("INFO", text);
  }

  void say(String level, String text) {
    say("Server thread", level, text);
  }

  void say(String thread, String level, String text) {
    write(format(thread, level, text + "\n").getBytes(StandardCharsets.UTF_8));
  }

  String format(String level, String text) {
    return format("Server thread", level, text);
  }

  String format(String thread, String level, String text) {
    if (isBedrock) return "[" + new SimpleDateFormat("yyyy-MM-dd HH:mm:ss:SSS").format(new Date()) + " " + level + "] " + text;
    return "[" + new SimpleDateFormat("HH:mm:ss").format(new Date()) + "] [" + thread + "/" + level + "]: " + text;
  }

  synchronized void write(byte[] bytes) {
    System.out.write(bytes, 0, bytes.length);
    System.out.flush();
    try {
      log.write(bytes);
    } catch (IOException full) {
      // The console still shows the line.
    }
  }

  interface Work {
    void run() throws IOException;
  }

  /** Repeats the work until it fails. Its thread does not keep the game alive. */
  static void serve(Work work) {
    Thread thread = new Thread(() -> {
      try {
        while (true) work.run();
      } catch (IOException ended) {
        // The other side has closed the connection.
      }
    });
    thread.setDaemon(true);
    thread.start();
  }

  /** Ends the game when a test deletes its folder without stopping the game. */
  static void endWithFolder() throws IOException {
    try {
      Thread.sleep(1000);
    } catch (InterruptedException impossible) {
      throw new IOException(impossible);
    }
    if (!new File(System.getProperty("user.dir")).exists()) Runtime.getRuntime().halt(1);
  }

  /** Answers the server list's queries: a handshake, a status request and a ping. */
  void answerPing(Socket client) throws IOException {
    DataInputStream in = new DataInputStream(client.getInputStream());
    byte[] packet = new byte[readNumber(in)];
    in.readFully(packet);
    ByteArrayOutputStream body = new ByteArrayOutputStream();
    if (packet.length == 1) { // status request
      byte[] status = status().getBytes(StandardCharsets.UTF_8);
      writeNumber(body, 0);
      writeNumber(body, status.length);
      body.write(status);
    } else if (packet[0] == 1) { // ping, sent back unchanged
      body.write(packet);
    } else {
      return;
    }
    ByteArrayOutputStream answer = new ByteArrayOutputStream();
    writeNumber(answer, body.size());
    body.writeTo(answer);
    client.getOutputStream().write(answer.toByteArray());
  }

  String status() {
    String text = properties.getProperty("motd", "A Minecraft Server").replace("\\", "\\\\").replace("\"", "\\\"");
    return "{\"version\":{\"name\":\"" + version + "\",\"protocol\":767},\"players\":{\"max\":"
        + properties.getProperty("max-players", "20") + ",\"online\":" + players.size()
        + "},\"description\":{\"text\":\"" + text.replace("\n", "\\n") + "\"}}";
  }

  static int readNumber(DataInputStream in) throws IOException {
    int number = 0;
    for (int shift = 0; ; shift += 7) {
      int part = in.readUnsignedByte();
      number |= (part & 0x7f) << shift;
      if (part < 0x80) return number;
    }
  }

  static void writeNumber(OutputStream out, int number) throws IOException {
    for (; number > 0x7f; number >>>= 7) out.write(number & 0x7f | 0x80);
    out.write(number);
  }

  void answerUnconnectedPing(DatagramSocket socket) throws IOException {
    DatagramPacket packet = new DatagramPacket(new byte[64], 64);
    socket.receive(packet);
    byte[] ping = packet.getData(); // type 1, time, fixed bytes, id of the client
    if (packet.getLength() < 25 || ping[0] != 1) return;
    String status = String.join(
        ";", "MCPE", properties.getProperty("server-name", "Dedicated Server"), "712", version,
        String.valueOf(players.size()), properties.getProperty("max-players", "10"), "1", world.getName(),
        "Survival", "1", String.valueOf(port), String.valueOf(port), "");
    ByteArrayOutputStream bytes = new ByteArrayOutputStream();
    DataOutputStream answer = new DataOutputStream(bytes);
    answer.writeByte(0x1c);
    answer.write(ping, 1, 8);
    answer.writeLong(1);
    answer.write(ping, 9, 16);
    answer.writeUTF(status);
    socket.send(new DatagramPacket(bytes.toByteArray(), bytes.size(), packet.getSocketAddress()));
  }
}
