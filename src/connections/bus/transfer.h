// Sends and receives packages through a channel. No function waits: sending into a full queue
// answers `kMlaneFull`, receiving from an empty one `kMlaneEmpty`.
#pragma once

#include <cstddef>
#include <span>

#include "bus/channel.h"
#include "codec/byte_reader.h"

namespace pelmo::bus {

// Bits 0 and 1 of `flags` have the package followed in the log, see `mlane_dye_pkg`.

MlaneResult mlane_channel_send(MlaneChannel& channel, ByteView body, int flags = 0);
/// Sends the pieces as one package.
MlaneResult mlane_channel_sendv(MlaneChannel& channel, std::span<const ByteView> pieces,
                                int flags = 0);
/// With `kMlaneBufferTooSmall` the package stays where it is.
MlaneResult mlane_channel_recv(MlaneChannel& channel, std::span<std::byte> buffer, size_t* length,
                               int flags = 0);

/// Drops the packages that wait in both directions.
void mlane_channel_clean(MlaneChannel& channel);

// The same operations for callers that need the packages' heads

/// Fills the head's `BodyLen` and `Seq`, and what `mlane_encode_head` does.
MlaneResult mlane_push_channel_pkgv(MlaneChannel& channel, MlaneHead& head,
                                    std::span<const ByteView> pieces);
/// Looks at the next package, which stays in the queue. `body` points into the shared memory, where
/// the other process may change it at any time.
MlaneResult mlane_peek_channel_pkgv(MlaneChannel& channel, MlaneHead* head, ByteView* body);
MlaneResult mlane_get_channel_pkgv(MlaneChannel& channel, MlaneHead* head,
                                   std::span<std::byte> buffer, size_t* length);

}  // namespace pelmo::bus
