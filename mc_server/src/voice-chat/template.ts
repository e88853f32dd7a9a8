/**
 * The default settings of Simple Voice Chat with our port and address. The voice chat adds the settings of later
 * versions.
 */
export const voiceChatSettings = (port: number, voiceHost: string): string => `\
# Simple Voice Chat server config v2.6.16

# The UDP port on which the voice chat listens; -1 takes that of the Minecraft server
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
# How often the voice chat makes sure that a player is still there, in milliseconds
keep_alive=1000
# Players can talk in groups of their own
enable_groups=true
# Where players find the voice chat; nothing stands for the address of the Minecraft server
voice_host=${voiceHost}
# Players may record the voice chat
allow_recording=true
# Spectators can talk to other players
spectator_interaction=false
# Spectators hear what the player hears through whose eyes they look
spectator_player_possession=false
# Players without the voice chat are sent away
force_voice_chat=false
# How long players have to say whether they have the voice chat, in milliseconds
login_timeout=10000
# How far players are heard whose voice other plugins spread, in blocks; -1 takes the distance above
broadcast_range=-1.0
# The voice chat answers programs that ask whether it is there
allow_pings=true
`;
