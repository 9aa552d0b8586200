/* Plays a WAV file:  play music.wav */
#include <stdio.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

static int Fail(void) {
  fprintf(stderr, "%s\n", VYR_GetError());
  return 1;
}

int main(int argc, char *argv[]) {
  VYR_AudioSpec spec;
  VYR_AudioStream *stream;
  uint8_t *sound;
  uint32_t length;

  if (argc != 2) {
    fprintf(stderr, "usage: play FILE.wav\n");
    return 2;
  }
  if (!VYR_Init(VYR_INIT_AUDIO) || !VYR_LoadWAV(argv[1], &spec, &sound, &length)) return Fail();

  /* A stream converts the sound to whatever the device wants. It starts paused. */
  stream = VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec, NULL, NULL);
  if (!stream || (length && !VYR_PutAudioStreamData(stream, sound, (int)length))) return Fail();
  VYR_FlushAudioStream(stream);
  VYR_FreeMemory(sound);

  VYR_ResumeAudioStreamDevice(stream);
  while (VYR_GetAudioStreamAvailable(stream) > 0) VYR_Delay(20);
  VYR_DestroyAudioStream(stream);
  VYR_Quit();
  return 0;
}
