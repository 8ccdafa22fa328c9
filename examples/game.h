// What the examples share: a game's start, its frames, and waiting for an answer.
#pragma once

#include <chrono>
#include <cstdio>
#include <thread>

#include "orva/load.h"

constexpr pelmo::OrvaGameID kGameId = 2000123;

template <typename... Args>
void Say(const char* format, Args... args) {
  std::printf("  ");
  std::printf(format, args...);
  std::printf("\n");
  std::fflush(stdout);
}

/// Says why the game ends early, and answers the exit code for `main`.
inline int Fail(const char* what) {
  std::fprintf(stderr, "  The game ends early: %s\n", what);
  return 1;
}

inline bool Start(const pelmo::OrvaLibrary& orva, pelmo::OrvaGameID game_id = kGameId) {
  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");  // until the program is signed
  return orva && orva.Initialize(game_id, arguments);
}

/// Frame after frame, until `done` answers true.
template <class Done>
void PlayUntil(const pelmo::OrvaLibrary& orva, const Done& done) {
  while (!done()) {
    orva.FireEvents();  // and then the game moves and draws
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}

/// Waits for the player, whom the platform names soon after the first frame. 0 when it names none
/// within two minutes.
inline pelmo::OrvaID AwaitPlayer(const pelmo::OrvaLibrary& orva) {
  pelmo::OrvaID player = 0;
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(2);
  PlayUntil(orva, [&] {
    return orva.PlatformFactory()->LoginHelper()->GetLoggedUserID(&player) == pelmo::kSuccess ||
           std::chrono::steady_clock::now() > end;
  });
  return player;
}

/// Waits for the event that answers an operation. The event always comes, however long a transfer
/// or the player takes:
///
///   Answer<pelmo::OrvaLoginResult> sign_in(orva);
///   if (sign_in.To(login->AsyncPelmoLogin(0, "")) == nullptr) return Fail("nobody signs in");
///
/// A game that asks several questions of a kind at a time tells their answers apart by `user_data`.
template <class Event>
class Answer final : public pelmo::IOrvaEvent {
 public:
  explicit Answer(const pelmo::OrvaLibrary& orva) : orva_(orva) {
    orva_.RegisterEvent(event_.GetEventId(), this);
  }
  ~Answer() { orva_.UnregisterEvent(event_.GetEventId(), this); }
  Answer(const Answer&) = delete;
  Answer& operator=(const Answer&) = delete;

  /// `asked` is the answer of the operation. Null when the operation or its event reports a
  /// failure.
  template <class EachFrame>
  const Event* To(pelmo::OrvaResult asked, const EachFrame& each_frame) {
    const bool has_succeeded =
        asked == pelmo::kSuccess && Next(each_frame).result == pelmo::kSuccess;
    return has_succeeded ? &event_ : nullptr;
  }
  const Event* To(pelmo::OrvaResult asked) {
    return To(asked, [] {});
  }

  /// The next event, whatever its result.
  template <class EachFrame>
  const Event& Next(const EachFrame& each_frame) {
    has_come_ = false;
    PlayUntil(orva_, [&] {
      each_frame();
      return has_come_;
    });
    return event_;
  }

 private:
  void OnOrvaEvent(std::uint32_t, pelmo::EventBase* event) override {
    event_ = *static_cast<Event*>(event);  // it lives only as long as this function runs
    has_come_ = true;
  }

  const pelmo::OrvaLibrary& orva_;
  Event event_;
  bool has_come_ = false;
};
