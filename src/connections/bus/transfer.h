// Packages through a channel. None waits: a full queue answers `kMlaneFull`, an empty one
// `kMlaneEmpty`.
#pragma once

#include <cstddef>
#include <span>

#include "bus/channel.h"
#include "codec/byte_reader.h"

namespace pelmo::bus {

// Bits 0 and 1 of `flags` have the package followed in the log, see `mlane_dye_pkg`.

MlaneResult mlane_channel_send(MlaneChannel& channel, ByteView body, int flags = 0);
/// One package of several pieces.
MlaneResult mlane_channel_sendv(MlaneChannel& channel, std::span<const ByteView> pieces,
                                int flags = 0);
/// With `kMlaneBufferTooSmall` the package stays where it is.
MlaneResult mlane_channel_recv(MlaneChannel& channel, std::span<std::byte> buffer, size_t* length,
                               int flags = 0);

/// Nobody gets what this end has not read, nor what it has sent and the other one has not read.
void mlane_channel_clean(MlaneChannel& channel);

// What these consist of, for who needs the heads

/// Fills the head's `BodyLen` and `Seq`, and what `mlane_encode_head` does.
MlaneResult mlane_push_channel_pkgv(MlaneChannel& channel, MlaneHead& head,
                                    std::span<const ByteView> pieces);
/// The next package stays in the queue. The body lies in the shared memory: who reads it there must
/// expect that it changes.
MlaneResult mlane_peek_channel_pkgv(MlaneChannel& channel, MlaneHead* head, ByteView* body);
MlaneResult mlane_get_channel_pkgv(MlaneChannel& channel, MlaneHead* head,
                                   std::span<std::byte> buffer, size_t* length);

}  // namespace pelmo::bus
