// Port 4001, where jobs arrive: a job file, and its engraving data behind it on the same connection.
//
// Nothing here waits. Several senders may be connected; each has its job file collected as it comes, exactly
// that and no byte more, and the first one that is complete becomes the job. Whoever says nothing or sends
// nonsense keeps nobody else from engraving.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct SocketConnection;

struct TarvDataService;
void Free(TarvDataService* service) noexcept;

inline constexpr std::uint16_t TarvDataService_port = 4001;
inline constexpr std::size_t TarvDataService_ringSize = 16384;
Owned<TarvDataService> TarvDataService_Create(); // null when the port can't be had

// One pass; called while there is no job, so that other senders wait in the queue. TRUE with a connection
// whose job file has arrived. What ends early is dropped, with a message if anything had been sent; when too
// many wait, the one that has been silent longest goes. A sender may close right behind its last byte.
bool TarvDataService_NextJob(TarvDataService* service, Owned<SocketConnection>& connection, std::string& ruz);

// Closes the connections of all senders that wait at this moment, each with a warning.
void TarvDataService_DropWaiting(TarvDataService* service, std::string_view reason);
void TarvDataService_Destroy(Owned<TarvDataService>& service);
