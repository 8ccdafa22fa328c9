// Delivers events. A game registers its handlers here, or through the plain `OrvaRegisterEvent`,
// and gets every event inside its own call of `OrvaFireEvents`.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "orva/event.h"
#include "orva/export.h"

namespace pelmo {

/// Handles events. Remove a handler wherever it is registered before you destroy it.
class IOrvaEvent {
 public:
  // Games implement this interface: it never gets another operation.

  virtual void OnOrvaEvent(std::uint32_t event_id, EventBase* event) = 0;

 protected:
  ~IOrvaEvent() = default;
};

/// Handles the answer to one call. `result` points to the record that the identifier is named
/// after, which is destroyed when the handler returns.
class IOrvaCallResult {
 public:
  // Games implement this interface: it never gets another operation.

  virtual ~IOrvaCallResult() = default;
  virtual void OnOrvaCallResult(std::uint32_t event_id, void* result, std::uint32_t tag) = 0;
};

/// Identifiers, tags and handlers are never 0 or null: a call with such an argument does nothing.
class ICallbackMgr {
 public:
  // Games call these operations by position: a new one comes last.

  virtual ~ICallbackMgr() = default;

  /// A new tag, for a component that fires results.
  virtual std::uint32_t NextTag() = 0;

  /// Handlers of one identifier are called in the order of their addresses. Once `RemoveCallback`
  /// has returned, the handler is not called any more: on another thread it waits for a call of
  /// that handler that is under way.
  virtual void AddCallback(std::uint32_t event_id, IOrvaEvent* handler) = 0;
  virtual void RemoveCallback(std::uint32_t event_id, IOrvaEvent* handler) = 0;

  /// Registers a handler for the result of one tag; it is removed after the call. The result may
  /// have come before, but a result without a handler is dropped by the next `OrvaFireEvents`. So
  /// on the thread that calls `OrvaFireEvents`, a handler that is added right after the request is
  /// never too late.
  virtual void AddCallResult(std::uint32_t event_id, IOrvaCallResult* handler,
                             std::uint32_t tag) = 0;
  virtual void RemoveCallResult(std::uint32_t event_id, IOrvaCallResult* handler,
                                std::uint32_t tag) = 0;

  /// Fire events and results of your own. Firing never waits for a delivery.
  virtual void FireEvent(std::uint32_t event_id, std::shared_ptr<void> result,
                         std::uint32_t tag) = 0;
  virtual void FireEvent(std::uint32_t event_id, std::unique_ptr<EventBase> event) = 0;
  void FireEvent(std::unique_ptr<EventBase> event) {
    std::uint32_t event_id = event ? event->GetEventId() : 0;
    FireEvent(event_id, std::move(event));
  }

  /// Delivers everything that is queued. `OrvaFireEvents` does this.
  virtual void PeekEvents() = 0;
};

class CallbackMgr : public ICallbackMgr {
 public:
  ORVA_API static CallbackMgr& Instance();
};

}  // namespace pelmo
