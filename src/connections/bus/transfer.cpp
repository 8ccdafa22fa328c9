/*
 * Sends data packages into a channel's shared memory and takes them out again. A single body goes
 * through the vector form, which builds the head, marks it for the log if the flags ask for it,
 * and leaves the copying to mlane_push_channel_pkgv. Receiving runs the other way: the package is
 * fetched first, and its head then decides what is logged. Failures are logged and returned
 * unchanged.
 */
#include "bus/transfer.h"

#include "bus/log.h"

namespace pelmo::bus {

MlaneResult mlane_channel_send(MlaneChannel& channel, ByteView body, int flags) {
  if (body.empty()) {
    return BUS_FAIL(kMlaneBadParameter, "mlane_send, parameter error, datalen({})", body.size());
  }
  return mlane_channel_sendv(channel, std::span(&body, 1), flags);
}

MlaneResult mlane_channel_sendv(MlaneChannel& channel, std::span<const ByteView> pieces,
                                int flags) {
  // Only the number of pieces is checked here, so an empty piece among others passes.
  if (pieces.empty()) {
    return BUS_FAIL(kMlaneBadParameter, "mlane_send, parameter error, vector num({})",
                    pieces.size());
  }
  MlaneHead head;  // not cleared, since most of it is room for addresses
  // Nothing else gives these fields a value, so a new field of the head has to be set here too.
  // The push fills BodyLen and Seq.
  head.Src = channel.local;
  head.Dst = channel.peer;
  head.Flag = MLANE_HEAD_FLAG_WITH_ROUTE;
  head.Cmd = MLANE_HEAD_CMD_TRANSFER_DATA;
  head.RecvSeq = 0;
  head.ExtHead.DataHead.Route = 1;
  head.ExtHead.DataHead.IsDyed = 0;
  head.ExtHead.DataHead.RouteAddr[0] = channel.local;
  head.TimeStamp = {};
  head.ExtendFlag = 0;
  mlane_dye_pkg(head, nullptr, flags);

  const MlaneResult result = mlane_push_channel_pkgv(channel, head, pieces);
  if (result == kMlaneOk) {
    BUS_LOG(KLG_PRIORITY_DEBUG, "DEBUG: mlane_channel_send ok, source address {}",
            mlane_addr_to_text(channel.local));
  } else {
    BUS_LOG(KLG_PRIORITY_ERROR, "mlane_push_channel_pkgv() failed, iRet {}", int{result});
  }
  // Comes after the push, so that the logged head has its final Seq and BodyLen.
  mlane_log_dyedpkg(head, "channel_sendv");
  return result;
}

MlaneResult mlane_channel_recv(MlaneChannel& channel, std::span<std::byte> buffer, size_t* length,
                               int flags) {
  if (buffer.empty()) {
    return BUS_FAIL(kMlaneBadParameter, "mlane_send, parameter error, datalen({})", buffer.size());
  }
  NoteThread(channel, "recv from", &channel.receiving_thread);
  // The head is read straight into the channel, where the caller finds it until a later receive
  // overwrites it.
  MlaneHead& head = channel.last_head;
  const MlaneResult result = mlane_get_channel_pkgv(channel, &head, buffer, length);
  if (result == kMlaneEmpty) {
    BUS_LOG(KLG_PRIORITY_TRACE, "no pkg in the channel");
  } else if (result != kMlaneOk) {
    BUS_LOG(KLG_PRIORITY_ERROR, "mlane_get_channel_pkgv() failed, iRet {:x}",
            static_cast<uint32_t>(result));
  } else {
    BUS_LOG(KLG_PRIORITY_DEBUG, "DEBUG: mlane_channel_recv ok, source address {}",
            mlane_addr_to_text(head.Src));
    mlane_dye_pkg(head, nullptr, flags);
    mlane_log_dyedpkg(head, "channel_recv");
  }
  return result;
}

}  // namespace pelmo::bus
