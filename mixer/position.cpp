// Where tracks play: left and right, or around the listener. Any thread.
#include <algorithm>
#include <cmath>

#include "track.h"

constexpr float kPi = 3.14159274f;
constexpr float kHalfRoot = 0.70710677f;

// ---- Rings of speakers ----

// Directions count in 10 degrees from the right, over the front at 9, to the left.
struct Speaker {
  int direction, channel;
};
struct SpeakerRing {
  int count;
  Speaker speakers[7];  // by direction
};
// For 4 channels and more. A low one is nowhere.
constexpr SpeakerRing kRings[] = {
    {4, {{4, 1}, {13, 0}, {22, 2}, {31, 3}}},
    {4, {{4, 1}, {13, 0}, {22, 3}, {31, 4}}},
    {5, {{6, 1}, {9, 2}, {12, 0}, {24, 4}, {30, 5}}},
    {6, {{6, 1}, {9, 2}, {12, 0}, {19, 5}, {27, 4}, {35, 6}}},
    {7, {{0, 7}, {6, 1}, {9, 2}, {12, 0}, {20, 6}, {24, 4}, {30, 5}}},
};

static const SpeakerRing &RingOf(int channels) { return kRings[channels - 4]; }

// Pair i joins speaker i and the one before it.
static const Speaker &BeforeSpeaker(const SpeakerRing &ring, int i) {
  return ring.speakers[(i + ring.count - 1) % ring.count];
}

void BuildSpeakerLayout(SpeakerLayout *layout, int channels) {
  layout->channels = channels;
  if (channels < 4) return;
  const SpeakerRing &ring = RingOf(channels);
  for (int direction = 0; direction < 36; ++direction) {
    int pair = 0;
    while (pair < ring.count && ring.speakers[pair].direction <= direction) ++pair;
    layout->pairs[direction] = uint8_t(pair % ring.count);
  }
  for (int pair = 0; pair < ring.count; ++pair) {
    const float p = float(BeforeSpeaker(ring, pair).direction) * 2 * kPi / 36;
    const float c = float(ring.speakers[pair].direction) * 2 * kPi / 36;
    const float determinant = cosf(p) * sinf(c) - cosf(c) * sinf(p);
    float *inverse = layout->inverses[pair];
    inverse[0] = sinf(c) / determinant;
    inverse[1] = -cosf(c) / determinant;
    inverse[2] = -sinf(p) / determinant;
    inverse[3] = cosf(p) / determinant;
  }
}

// ---- Gains ----

// From the front, positive to the right.
static float AngleOf(const MIX_Point3D &place) {
  const float distance = hypotf(place.x, place.z);
  if (!(distance > 0)) return 0;
  const float angle = acosf(std::clamp(-place.z / distance, -1.f, 1.f));
  return place.x < 0 ? -angle : angle;
}

// What is behind the listener plays in front.
static void PanStereo(Pan *pan, float angle, float loudness) {
  constexpr float kQuarter = kPi / 4;
  if (fabsf(angle) > 3 * kQuarter) angle = (angle >= 0 ? kPi : -kPi) - angle;
  const bool front = fabsf(angle) <= kQuarter;
  const float left = front ? (cosf(angle) - sinf(angle)) * kHalfRoot : angle < 0;
  const float right = front ? (cosf(angle) + sinf(angle)) * kHalfRoot : angle > 0;
  *pan = {k3D, {left * loudness, right * loudness}, {0, 1}};
}

// Between the two speakers that are nearest.
static void PanRing(Pan *pan, const SpeakerLayout &layout, float angle, float loudness) {
  const SpeakerRing &ring = RingOf(layout.channels);
  float direction = kPi / 2 - angle;
  if (direction < 0) direction += 2 * kPi;
  const int sector = int(direction * 36 / (2 * kPi));
  const int pair = layout.pairs[sector > 35 ? 0 : sector];
  const float *inverse = layout.inverses[pair], x = cosf(direction), y = sinf(direction);
  const float first = inverse[0] * x + inverse[1] * y, second = inverse[2] * x + inverse[3] * y;
  const float scale = loudness / hypotf(first, second);
  *pan = {k3D, {first * scale, second * scale}, {BeforeSpeaker(ring, pair).channel, ring.speakers[pair].channel}};
}

void UpdatePan(MIX_Track *track) {
  const SpeakerLayout &layout = track->mixer->speakers;
  Pan *pan = &track->pan;
  const bool mono = layout.channels == 1;
  if (pan->placement == kStereo) {
    const float share = mono ? .5f : 1;
    *pan = {kStereo, {track->sides.left * share, track->sides.right * share}, {0, !mono}};
  }
  if (pan->placement != k3D) return;
  const float distance = hypotf(hypotf(track->place.x, track->place.y), track->place.z);
  const float loudness = distance <= 1 ? 1 : 1 / distance, angle = AngleOf(track->place);
  if (mono)
    *pan = {k3D, {loudness, 0}, {0, 0}};
  else if (layout.channels < 4)
    PanStereo(pan, angle, loudness);
  else
    PanRing(pan, layout, angle, loudness);
}

// ---- The application's wishes ----

static void Place(MIX_Track *track, Placement placement) {
  track->pan.placement = placement;
  UpdatePan(track);
}

bool MIX_SetTrackStereo(MIX_Track *track, const MIX_StereoGains *gains) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  track->place = {};
  if (gains) track->sides = {std::fmax(gains->left, 0.f), std::fmax(gains->right, 0.f)};
  Place(track, gains ? kStereo : kPlain);
  return true;
}

bool MIX_SetTrack3DPosition(MIX_Track *track, const MIX_Point3D *position) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  if (position && !std::isfinite(position->x + position->y + position->z)) return InvalidParameter("position");
  track->place = position ? *position : MIX_Point3D{};
  Place(track, position ? k3D : kPlain);
  return true;
}

bool MIX_GetTrack3DPosition(MIX_Track *track, MIX_Point3D *position) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  if (!position) return InvalidParameter("position");
  *position = track->place;
  return true;
}
