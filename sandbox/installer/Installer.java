import java.io.BufferedReader;
import java.io.IOException;
import java.io.InputStream;
import java.io.InputStreamReader;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.nio.file.Paths;
import java.util.Arrays;

/**
 * A stand-in for the installers of mod loaders. It creates the same files as a real installer, but they start the
 * stand-in game, which the installer contains. Like a real one, it reads its loader and version from its own file
 * name.
 */
public final class Installer {
  public static void main(String[] arguments) throws Exception {
    String command = String.join(" ", arguments);
    String jar = Paths.get(Installer.class.getProtectionDomain().getCodeSource().getLocation().toURI())
        .getFileName().toString();
    if (command.matches("install server \\S+ \\S+( --download-server)?") && jar.startsWith("quilt-installer-")) {
      installQuilt(arguments[2], arguments[3], arguments.length > 4);
    } else if (command.equals("--installServer") && jar.matches("(neo)?forge-.*-installer.jar")) {
      String version = jar.replaceAll("^(neo)?forge-|-installer.jar$", "");
      if (read("group").startsWith("net/neoforged")) installModules(read("group"), version);
      else installForge(version);
    } else {
      System.err.println(jar + " does not understand: " + command);
      System.exit(2);
    }
  }

  /**
   * Like the real installer, downloads the game last and always ends with 0. The vendor cannot be reached from here.
   */
  static void installQuilt(String game, String loader, boolean fetchesGame) throws IOException {
    System.out.println("Installing server launcher for " + game + " with loader version " + loader);
    if (!Arrays.asList(read("loaders").split(" ")).contains(loader)) {
      System.err.println("Failed to install: specified loader version " + loader + " was not found");
      return;
    }
    putGame("server/quilt-server-launch.jar");
    put("server/libraries/org/quiltmc/quilt-loader/" + loader + "/quilt-loader.txt", "");
    System.out.println("Installed server launcher");
    if (fetchesGame) System.err.println("Failed to download server: java.net.ConnectException: Connection refused");
  }

  /** Forge used a jar instead of scripts until game version 1.17. */
  static void installForge(String version) throws IOException {
    String game = version.substring(0, version.indexOf('-'));
    if (Integer.parseInt(game.split("\\.")[1]) >= 17) {
      installModules("net/minecraftforge/forge", version);
      return;
    }
    putGame("forge-" + version + ".jar");
    putGame("minecraft_server." + game + ".jar");
    put("libraries/README.txt", "");
    System.out.println("The server installed successfully");
  }

  static void installModules(String group, String version) throws IOException {
    String folder = "libraries/" + group + "/" + version;
    System.out.println("Extracting main jar:");
    putGame(folder + "/server.jar");
    String program = "-cp " + folder + "/server.jar Game --launchTarget server\n";
    put(folder + "/unix_args.txt", program);
    put(folder + "/win_args.txt", program);
    put("user_jvm_args.txt", "# Xmx and Xms set the maximum and minimum RAM usage, respectively.\n# -Xmx4G\n");
    boolean isByYears = version.matches("[2-9][6-9]\\..*");
    String command = "java @user_jvm_args.txt @" + folder;
    put("run.sh", "#!/usr/bin/env sh\n# Add custom JVM arguments to the user_jvm_args.txt\n" + (isByYears ? "exec " : "")
        + command + "/unix_args.txt \"$@\"\n");
    put("run.bat", "@echo off\r\nREM Add custom JVM arguments to the user_jvm_args.txt\r\n" + command
        + "/win_args.txt %*\r\npause\r\n");
    System.out.println("The server installed successfully");
  }

  /** Reads an entry that was added to the installer's jar. */
  static String read(String name) throws IOException {
    try (InputStream in = Installer.class.getResourceAsStream(name)) {
      return new BufferedReader(new InputStreamReader(in, StandardCharsets.UTF_8)).readLine();
    }
  }

  static void put(String name, String text) throws IOException {
    Path path = Paths.get(name);
    if (path.getParent() != null) Files.createDirectories(path.getParent());
    Files.write(path, text.getBytes(StandardCharsets.UTF_8));
  }

  static void putGame(String name) throws IOException {
    put(name, "");
    try (InputStream game = Installer.class.getResourceAsStream("game.jar")) {
      Files.copy(game, Paths.get(name), java.nio.file.StandardCopyOption.REPLACE_EXISTING);
    }
  }
}
