// Results of operations on the object store. These numbers stand in the log and in quality reports.
// An operation may also answer the error number of a failed call to the platform's servers.
#pragma once

namespace pelmo {

enum NimObjectCode {
  kObjectOk = 0,
  kObjectAppendFailed = 2,

  kObjectTicketRefused = 4,
  kObjectTicketWithoutSign = 5,
  kObjectTicketWithoutUrl = 6,
  kObjectTicketsMissing = 7,
  kObjectTicketUnknown = 8,
  kObjectNoTicket = 9,

  kObjectWrongPosition = 10,  // the object's size is not the expected one
  kObjectSizeFailed = 11,
  kObjectReadFailed = 12,
  kObjectNothingToRead = 13,
  kObjectTooManyBytes = 14,  // more than were asked for
  kObjectDeleteFailed = 15,
  kObjectNoSize = 16,  // in the reply
  kObjectMissing = 17,
  kObjectBehindEnd = 18,
  kObjectCanceled = 19,
  kObjectNameTaken = 21,
  kObjectCopyFailed = 22,
  kObjectListFailed = 24,
  kObjectBadList = 25,
};

}  // namespace pelmo
