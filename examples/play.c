/* A small player:  play SOUND...   It plays any number of files, and fades from one over to the next. In a terminal the
   space bar pauses, the cursor keys seek and change the volume, < and > move the sound to the sides, N takes the next
   file and Q ends. MIDI songs need instruments: TIMIDITY_SOUNDFONT names them, or they are Debian's, if installed. */
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <termios.h>
#include <unistd.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>
#include <vyr3_mixer.h>

enum { kCrossFade = 3000, kSeekStep = 10000, kFrame = 50 }; /* milliseconds */

typedef struct Player {
  MIX_Mixer *mixer;
  MIX_Track *tracks[2]; /* they take turns, so that one can fade out while the other fades in */
  int current;
  char **files;
  int count, next;  /* next is the file that waits in audio */
  MIX_Audio *audio; /* NULL after the last one */
  float volume, balance;
  bool running;
} Player;

static MIX_Track *Current(const Player *player) { return player->tracks[player->current]; }

/* In a terminal, in the place of the line that tells how far the sound is. */
static void Complain(const char *file) {
  fprintf(stderr, "%s%s: %s\n", isatty(STDERR_FILENO) ? "\r\033[K" : "", file, VYR_GetError());
  if (strstr(file, ".mid") && !getenv("TIMIDITY_SOUNDFONT"))
    fprintf(stderr, "Songs need instruments: Debian's package timgm6mb-soundfont has some.\n");
}

/* Early, so that nobody waits for it when its time comes. Files that can't be played are left out. */
static void LoadNext(Player *player) {
  player->audio = NULL;
  while (!player->audio && ++player->next < player->count) {
    player->audio = MIX_LoadAudio(player->mixer, player->files[player->next], false);
    if (!player->audio) Complain(player->files[player->next]);
  }
}

/* Fades over to the file that waits. Without one the player ends. */
static void PlayNext(Player *player, int64_t fade) {
  MIX_Track *old = Current(player), *track = player->tracks[player->current = !player->current];
  VYR_PropertiesID options = VYR_CreateProperties();
  MIX_StopTrack(old, MIX_TrackMSToFrames(old, fade));
  VYR_SetNumberProperty(options, MIX_PROP_PLAY_FADE_IN_MILLISECONDS_NUMBER, fade);
  player->running = player->audio && MIX_SetTrackAudio(track, player->audio) && MIX_PlayTrack(track, options);
  VYR_DestroyProperties(options);
  if (!player->running) return;
  MIX_DestroyAudio(player->audio); /* the track keeps it as long as it needs it */
  LoadNext(player);
}

/* Starts the next file when the current one has ended, or soon will and was heard for a while. */
static void GoOn(Player *player) {
  MIX_Track *track = Current(player), *former = player->tracks[!player->current];
  const int64_t left = MIX_TrackFramesToMS(track, MIX_GetTrackRemaining(track)); /* -1: nobody knows */
  const int64_t heard = MIX_TrackFramesToMS(track, MIX_GetTrackPlaybackPosition(track));
  const bool playing = MIX_TrackPlaying(track), ended = !playing && !MIX_TrackPaused(track);
  if (ended && (player->audio || !MIX_TrackPlaying(former))) PlayNext(player, 0);
  if (playing && player->audio && heard >= kCrossFade && left >= 0 && left <= kCrossFade) PlayNext(player, left);
}

/* -- The terminal -- */

static struct termios former_terminal;

/* CTRL-C ends the player, but the terminal has to show keys again. */
static void Interrupt(int number) {
  tcsetattr(STDIN_FILENO, TCSANOW, &former_terminal);
  signal(number, SIG_DFL);
  raise(number);
}

/* Keys come at once, and don't show. */
static bool OpenTerminal(void) {
  struct termios terminal;
  if (!isatty(STDIN_FILENO) || !isatty(STDOUT_FILENO) || tcgetattr(STDIN_FILENO, &former_terminal)) return false;
  terminal = former_terminal;
  terminal.c_lflag &= ~(tcflag_t)(ICANON | ECHO);
  terminal.c_cc[VMIN] = terminal.c_cc[VTIME] = 0;
  signal(SIGINT, Interrupt);
  signal(SIGTERM, Interrupt);
  return !tcsetattr(STDIN_FILENO, TCSANOW, &terminal);
}
static void CloseTerminal(void) {
  tcsetattr(STDIN_FILENO, TCSANOW, &former_terminal);
  printf("\n");
}

static void Seek(Player *player, int64_t ms) {
  MIX_Track *track = Current(player);
  const int64_t place = MIX_TrackFramesToMS(track, MIX_GetTrackPlaybackPosition(track)) + ms;
  MIX_SetTrackPlaybackPosition(track, MIX_TrackMSToFrames(track, place > 0 ? place : 0));
}

static float Between(float low, float value, float high) { return value < low ? low : value > high ? high : value; }

static void SetVolume(Player *player, float volume) {
  player->volume = Between(0, volume, 1);
  MIX_SetMasterGain(player->mixer, player->volume);
}

static void SetBalance(Player *player, float balance) {
  MIX_StereoGains gains;
  int i;
  player->balance = Between(-1, balance, 1);
  gains.left = Between(0, 1 - player->balance, 1);
  gains.right = Between(0, 1 + player->balance, 1);
  for (i = 0; i < 2; i++) MIX_SetTrackStereo(player->tracks[i], &gains);
}

static void PressKey(Player *player, const char *key) {
  MIX_Track *track = Current(player);
  if (!strcmp(key, " "))
    MIX_TrackPaused(track) ? MIX_ResumeAllTracks(player->mixer) : MIX_PauseAllTracks(player->mixer);
  if (!strcmp(key, "\033[C")) Seek(player, kSeekStep);
  if (!strcmp(key, "\033[D")) Seek(player, -kSeekStep);
  if (!strcmp(key, "\033[A")) SetVolume(player, player->volume + .05f);
  if (!strcmp(key, "\033[B")) SetVolume(player, player->volume - .05f);
  if (!strcmp(key, ">")) SetBalance(player, player->balance + .1f);
  if (!strcmp(key, "<")) SetBalance(player, player->balance - .1f);
  if (!strcmp(key, "n")) PlayNext(player, kCrossFade / 4);
  if (!strcmp(key, "q")) player->running = false;
}

/* The next key, if one was pressed; cursor keys send three characters. */
static bool ReadKey(char *key) {
  memset(key, 0, 4);
  return read(STDIN_FILENO, key, 1) == 1 && (*key != '\033' || read(STDIN_FILENO, key + 1, 2) >= 0);
}

static void PrintTime(int64_t ms) { printf("%d:%02d", (int)(ms / 60000), (int)(ms / 1000 % 60)); }

/* Without what a terminal would take for an order. */
static void PrintTitle(const char *title) {
  for (uint32_t character; (character = VYR_StepUTF8(&title, NULL));) {
    char bytes[4];
    if (character >= ' ' && (character < 0x7F || character >= 0xA0))
      fwrite(bytes, 1, (size_t)(VYR_EncodeUTF8(character, bytes) - bytes), stdout);
  }
}

/* One line, which the terminal cuts at its edge. */
static void PrintState(const Player *player) {
  MIX_Track *track = Current(player);
  MIX_Audio *audio = MIX_GetTrackAudio(track);
  const char *title = VYR_GetStringProperty(MIX_GetAudioProperties(audio), MIX_PROP_METADATA_TITLE_STRING, NULL);
  const char *path = VYR_GetStringProperty(MIX_GetAudioProperties(audio), MIX_PROP_AUDIO_LOAD_PATH_STRING, "");
  const char *slash = strrchr(path, '/');
  const int64_t duration = MIX_GetAudioDuration(audio);
  printf("\r\033[?7l%s ", MIX_TrackPaused(track) ? "||" : " >");
  PrintTime(MIX_TrackFramesToMS(track, MIX_GetTrackPlaybackPosition(track)));
  if (duration >= 0) printf(" / "), PrintTime(MIX_AudioFramesToMS(audio, duration));
  printf("  volume %.0f%%", player->volume * 100);
  if (player->balance < -.05f) printf("  %.0f%% left", player->balance * -100);
  if (player->balance > .05f) printf("  %.0f%% right", player->balance * 100);
  printf("  ");
  PrintTitle(title ? title : slash ? slash + 1 : path);
  printf("\033[K\033[?7h");
  fflush(stdout);
}

int main(int argc, char *argv[]) {
  static const char kInstruments[] = "/usr/share/sounds/sf2/default-GM.sf2";
  Player player = {NULL};
  bool terminal;
  if (argc < 2) return fprintf(stderr, "usage: play SOUND...\n"), 2;
  if (!access(kInstruments, R_OK)) setenv("TIMIDITY_SOUNDFONT", kInstruments, 0);
  player.files = argv;
  player.count = argc;
  player.volume = 1;
  if (MIX_Init()) player.mixer = MIX_CreateMixerDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, NULL);
  /* Only if that worked, or the message would be that of the next failure. */
  if (player.mixer) player.tracks[0] = MIX_CreateTrack(player.mixer);
  if (player.tracks[0]) player.tracks[1] = MIX_CreateTrack(player.mixer);
  if (!player.tracks[1]) return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  LoadNext(&player);
  if (!player.audio) return 1;
  terminal = OpenTerminal();
  for (PlayNext(&player, 0); player.running; GoOn(&player)) {
    char key[4];
    while (terminal && player.running && ReadKey(key)) PressKey(&player, key);
    if (terminal && player.running) PrintState(&player);
    VYR_Delay(kFrame);
  }
  if (terminal) CloseTerminal();
  MIX_Quit();
  VYR_Quit();
  return 0;
}
