import java.io.File;
import java.io.IOException;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.text.SimpleDateFormat;
import java.util.ArrayList;
import java.util.Date;
import java.util.LinkedHashMap;
import java.util.List;
import java.util.Map;
import java.util.regex.Matcher;
import java.util.regex.Pattern;

/**
 * Decides which players may join a Java game and give commands: its lists, their files and the commands that change
 * them.
 */
final class PlayerLists {
  private static final String BANNED = "Banned by an operator.";
  private static final String UNINVITED = "You are not white-listed on this server!";

  private final Game game;
  private final Rows invited = new Rows("whitelist.json", "uuid");
  private final Rows operators = new Rows("ops.json", "uuid");
  private final Rows banned = new Rows("banned-players.json", "uuid");
  private final Rows bannedAddresses = new Rows("banned-ips.json", "ip");

  PlayerLists(Game game) {
    this.game = game;
  }

  void read() {
    for (Rows rows : new Rows[] {invited, operators, banned, bannedAddresses}) rows.read();
  }

  /** Records the id of each player who has ever joined. */
  void remember(String name) throws IOException {
    Rows known = new Rows("usercache.json", "uuid");
    known.read();
    Map<String, String> row = player(name);
    long month = 30L * 24 * 60 * 60 * 1000;
    row.put("expiresOn", quoted(time(new Date(System.currentTimeMillis() + month))));
    known.add(row);
  }

  /** The reason why a player may not join, or null. */
  String refusal(String name, String address) {
    String id = game.uuid(name);
    if (banned.has(id)) return "You are banned from this server.\nReason: " + banned.value(id, "reason");
    if (isOn("white-list") && !invited.has(id) && !operators.has(id)) return UNINVITED;
    if (!bannedAddresses.has(address)) return null;
    return "Your IP address is banned from this server.\nReason: " + bannedAddresses.value(address, "reason");
  }

  /** Returns false for a command that is not about players or is incomplete. */
  boolean obey(String command, String rest) throws IOException {
    String[] words = rest.split(" ", 2);
    String who = words[0];
    String reason = words.length > 1 ? words[1] : "";
    if (who.isEmpty()) return false;
    String name = command.equals("whitelist") ? reason : who;
    if (command.matches("ban|op|whitelist") && !name.isEmpty() && !exists(name)) {
      game.say("That player does not exist");
      return true;
    }
    switch (command) {
      case "kick":
        kick(who, reason.isEmpty() ? "Kicked by an operator" : reason);
        return true;
      case "ban":
        ban(who, reason.isEmpty() ? BANNED : reason);
        return true;
      case "ban-ip":
        banAddress(who, reason.isEmpty() ? BANNED : reason);
        return true;
      case "pardon":
        if (banned.remove(game.uuid(who))) game.say("Unbanned " + who);
        else game.say("Nothing changed. The player isn't banned");
        return true;
      case "pardon-ip":
        if (!isAddress(who)) game.say("Invalid IP address");
        else if (bannedAddresses.remove(who)) game.say("Unbanned IP " + who);
        else game.say("Nothing changed. That IP isn't banned");
        return true;
      case "op":
        Map<String, String> operator = player(who);
        operator.put("level", "4");
        operator.put("bypassesPlayerLimit", "false");
        if (operators.add(operator)) game.say("Made " + who + " a server operator");
        else game.say("Nothing changed. The player already is an operator");
        return true;
      case "deop":
        if (operators.remove(game.uuid(who))) game.say("Made " + who + " no longer a server operator");
        else game.say("Nothing changed. The player is not an operator");
        return true;
      case "whitelist":
        return changeWhitelist(who, reason);
      default:
        return false;
    }
  }

  private void kick(String name, String reason) {
    String online = online(name);
    if (online == null) {
      game.say("No player was found");
      return;
    }
    game.say("Kicked " + online + ": " + reason);
    game.disconnect(online, reason);
  }

  private void ban(String name, String reason) throws IOException {
    if (!banned.add(ban(player(name), reason))) {
      game.say("Nothing changed. The player is already banned");
      return;
    }
    game.say("Banned " + name + ": " + reason);
    String online = online(name);
    if (online != null) game.disconnect(online, "You are banned from this server");
  }

  private void banAddress(String who, String reason) throws IOException {
    String online = online(who);
    String address = online == null ? who : game.addresses.get(online);
    if (!isAddress(address)) {
      game.say("Invalid IP address or unknown player");
      return;
    }
    Map<String, String> row = new LinkedHashMap<>();
    row.put("ip", quoted(address));
    if (!bannedAddresses.add(ban(row, reason))) {
      game.say("Nothing changed. That IP is already banned");
      return;
    }
    game.say("Banned IP " + address + ": " + reason);
    List<String> concerned = new ArrayList<>(game.players.keySet());
    concerned.removeIf(name -> !address.equals(game.addresses.get(name)));
    if (concerned.isEmpty()) return;
    game.say("This ban affects " + concerned.size() + " player(s): " + String.join(", ", concerned));
    for (String name : concerned) game.disconnect(name, "You have been IP banned from this server");
  }

  private boolean changeWhitelist(String what, String name) throws IOException {
    switch (what) {
      case "on":
      case "off":
        boolean wanted = what.equals("on");
        game.say("Whitelist is " + (isOn("white-list") == wanted ? "already" : "now") + " turned " + what);
        game.properties.setProperty("white-list", String.valueOf(wanted));
        if (wanted) kickUninvited();
        return true;
      case "reload":
        invited.read();
        game.say("Reloaded the whitelist");
        kickUninvited();
        return true;
      case "list":
        List<String> names = invited.values("name");
        if (names.isEmpty()) game.say("There are no whitelisted players");
        else game.say("There are " + names.size() + " whitelisted player(s): " + String.join(", ", names));
        return true;
      case "add":
        if (name.isEmpty()) return false;
        if (invited.add(player(name))) game.say("Added " + name + " to the whitelist");
        else game.say("Player is already whitelisted");
        return true;
      case "remove":
        if (name.isEmpty()) return false;
        if (invited.remove(game.uuid(name))) game.say("Removed " + name + " from the whitelist");
        else game.say("Player is not whitelisted");
        kickUninvited();
        return true;
      default:
        return false;
    }
  }

  private void kickUninvited() {
    if (!isOn("enforce-whitelist")) return;
    for (String name : new ArrayList<>(game.players.keySet())) {
      if (!invited.has(game.uuid(name))) game.disconnect(name, UNINVITED);
    }
  }

  private boolean isOn(String property) {
    return game.properties.getProperty(property, "false").equals("true");
  }

  /** The name of an online player in its original spelling, or null. */
  private String online(String name) {
    for (String player : game.players.keySet()) if (player.equalsIgnoreCase(name)) return player;
    return null;
  }

  /** The real game asks the account service; this one accepts every valid name. */
  private boolean exists(String name) {
    return name.matches("\\w{1,16}") || online(name) != null;
  }

  private static boolean isAddress(String text) {
    return text.matches("(\\d{1,3}\\.){3}\\d{1,3}");
  }

  private Map<String, String> player(String name) {
    Map<String, String> row = new LinkedHashMap<>();
    row.put("uuid", quoted(game.uuid(name)));
    row.put("name", quoted(name));
    return row;
  }

  private static Map<String, String> ban(Map<String, String> row, String reason) {
    row.put("created", quoted(time(new Date())));
    row.put("source", quoted("Server"));
    row.put("expires", quoted("forever"));
    row.put("reason", quoted(reason));
    return row;
  }

  private static String time(Date date) {
    return new SimpleDateFormat("yyyy-MM-dd HH:mm:ss Z").format(date);
  }

  private static String quoted(String text) {
    return '"' + text.replace("\\", "\\\\").replace("\"", "\\\"") + '"';
  }

  /** The rows of one file in their original order. Values stay as they are written. */
  static final class Rows {
    private static final Pattern ROW = Pattern.compile("\\{(?:[^{}\"]|\"(?:[^\"\\\\]|\\\\.)*\")*\\}");
    private static final Pattern FIELD = Pattern.compile("\"(\\w+)\"\\s*:\\s*(\"(?:[^\"\\\\]|\\\\.)*\"|[\\w.-]+)");
    private final File file;
    private final String key;
    private final Map<String, Map<String, String>> rows = new LinkedHashMap<>();

    Rows(String name, String key) {
      file = new File(name);
      this.key = key;
    }

    void read() {
      rows.clear();
      try {
        Matcher row = ROW.matcher(new String(Files.readAllBytes(file.toPath()), StandardCharsets.UTF_8));
        while (row.find()) {
          Map<String, String> values = new LinkedHashMap<>();
          for (Matcher field = FIELD.matcher(row.group()); field.find(); ) values.put(field.group(1), field.group(2));
          if (values.containsKey(key)) rows.put(keyOf(text(values, key)), values);
        }
      } catch (IOException missing) {
        // A missing list is empty.
      }
    }

    boolean has(String who) {
      return rows.containsKey(keyOf(who));
    }

    String value(String who, String field) {
      return text(rows.getOrDefault(keyOf(who), new LinkedHashMap<>()), field);
    }

    List<String> values(String field) {
      List<String> values = new ArrayList<>();
      for (Map<String, String> row : rows.values()) values.add(text(row, field));
      return values;
    }

    /** Returns false when the player is already on the list. */
    boolean add(Map<String, String> row) throws IOException {
      if (rows.putIfAbsent(keyOf(text(row, key)), row) != null) return false;
      write();
      return true;
    }

    boolean remove(String who) throws IOException {
      if (rows.remove(keyOf(who)) == null) return false;
      write();
      return true;
    }

    private void write() throws IOException {
      List<String> texts = new ArrayList<>();
      for (Map<String, String> row : rows.values()) {
        List<String> fields = new ArrayList<>();
        row.forEach((name, value) -> fields.add("    \"" + name + "\": " + value));
        texts.add("  {\n" + String.join(",\n", fields) + "\n  }");
      }
      String text = texts.isEmpty() ? "[]" : "[\n" + String.join(",\n", texts) + "\n]";
      Files.write(file.toPath(), text.getBytes(StandardCharsets.UTF_8));
    }

    private static String keyOf(String who) {
      return who.toLowerCase();
    }

    private static String text(Map<String, String> row, String field) {
      return row.getOrDefault(field, "").replaceAll("^\"|\"$", "").replaceAll("\\\\(.)", "$1");
    }
  }
}
