/**
 * The default settings of Simple Voice Chat with our port and address. The voice chat adds the settings of later
 * versions.
 */
export const voiceChatSettings = (port: number, voiceHost: string): string => `\
# Simple Voice Chat server config v2.6.16

# The UDP port on which the voice chat listens; -1 means the port of the Minecraft server
port=${port}
# The address on this computer on which it listens; * stands for all of them
bind_address=*
# How far players are heard, in blocks
max_voice_distance=48.0
# How far whispering players are heard, in blocks
whisper_distance=24.0
# What the voices are tuned for: VOIP, AUDIO or RESTRICTED_LOWDELAY
codec=VOIP
# The greatest size of a packet of sound, in bytes
mtu_size=1024
# How many packets a player may send over the connection of the game
tcp_rate_limit=16
# How often the voice chat checks that a player is still connected, in milliseconds
keep_alive=1000
# Players can talk in groups of their own
enable_groups=true
# The address at which players reach the voice chat; empty means the address of the Minecraft server
voice_host=${voiceHost}
# Players may record the voice chat
allow_recording=true
# Spectators can talk to other players
spectator_interaction=false
# Spectators who look through a player's eyes hear what that player hears
spectator_player_possession=false
# Players without the voice chat are kicked
force_voice_chat=false
# How long the server waits to learn whether a player has the voice chat, in milliseconds
login_timeout=10000
# How far voices are heard that other plugins send, in blocks; -1 means the distance above
broadcast_range=-1.0
# The voice chat answers programs that check whether it is running
allow_pings=true
`;
