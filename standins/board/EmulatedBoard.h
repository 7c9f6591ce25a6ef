/* A controller board that does not exist. A program that links or preloads this library finds it
 * behind "/dev/xdma0_c2h_0" and "/dev/xdma0_h2c_0"; every other file is left alone. The server gets it
 * with LD_PRELOAD=build/release/bin/libemulated_board.so.
 *
 * Settings, in the environment; they are read when the first of these paths is used:
 *
 *   EMULATED_BOARD_RECORD   file to which the machine's events are appended (machine/Record.h)
 *   EMULATED_BOARD_SPEED    how much faster than time the machine runs; 1
 *   EMULATED_BOARD_RPM      drum speed; 600
 *   EMULATED_BOARD_BUFFERS  entries of its buffer ring; 128
 *   EMULATED_BOARD_PATIENT  1: the drum waits for data, so that a fast machine never runs out of it
 *   EMULATED_BOARD_DEVICES  the device files that exist; "c2h_0 h2c_0". One with a "!" cannot be opened
 *   EMULATED_BOARD_LATE     a seed: each command is carried out 0.1 to 20 ms after it came, at random. These
 *                           times overlap, so that the board is no slower with many commands than with one
 *   EMULATED_BOARD_FAULTS   faults, separated by blanks
 *
 * A fault is ACTION:WHERE:COUNT:VALUE. WHERE is the code of a command, such as 0x305, or "any"; for the
 * last three actions it is a transfer: "read", "write", or "data" (a write into the plot buffers).
 * COUNT is 1 for the next one, 2 for the one after it; "*5" means every fifth. Numbers may be
 * hexadecimal.
 *
 *   refuse     the command is not carried out and answers VALUE, such as 0x9001
 *   answer     the first data word of the answer is VALUE; bits 32 to 34 of VALUE choose another word
 *   delay      the command, and all that follow on its FIFO, wait VALUE milliseconds
 *   full       after the command its input FIFO reports no room for VALUE milliseconds
 *   clock      at the command the wall clock steps by VALUE seconds
 *   crash      at the command signal VALUE arrives
 *   short      the transfer moves only VALUE bytes
 *   interrupt  the transfer moves nothing and fails with EINTR
 *   signal     signal VALUE arrives during the transfer, which it interrupts unless it is blocked
 *
 * Two more are not bound to a command:  stuck:advance:COUNT:0  and  stuck:focus:COUNT:0  leave the zero
 * switch active after the next COUNT reference runs.
 */
#ifndef EMULATED_BOARD_H
#define EMULATED_BOARD_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

struct EmulatedBoardCommand {
    uint32_t priority; /* 1 when it came through the priority FIFO */
    uint32_t code;
    uint32_t number;
    uint32_t arguments[6];
    uint32_t result;
};

/* Switches the board off and on again: it forgets everything and reads its settings anew. */
void emulated_board_restart(void);

/* Adds one fault. Returns 0 when it cannot be read. */
int emulated_board_fault(const char* fault);

/* Ends a delay or lack of room on one of the input FIFOs before its time. */
void emulated_board_release(int priority);

/* Takes the oldest commands that were carried out since the last call, and returns their number. The
 * board remembers the last 100,000. */
size_t emulated_board_commands(struct EmulatedBoardCommand* commands, size_t capacity);

/* Transfers of exactly this size since the board was switched on; all of them when size is 0. */
uint64_t emulated_board_transfers(size_t size);

#ifdef __cplusplus
}
#endif

#endif
