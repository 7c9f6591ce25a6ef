"""Who holds which names."""

import os
import select
import socket


def overlap(first, second):
    """Whether some name falls under both patterns, which know "*" and "?"."""
    if first.startswith("*:") and second.startswith("*:"):  # these stars stand for a host, not for a path
        first, second = first[2:], second[2:]
    seen, left = set(), [(0, 0)]
    while left:
        i, j = state = left.pop()
        if state in seen:
            continue
        seen.add(state)
        if i == len(first) and j == len(second):
            return True
        a, b = first[i : i + 1], second[j : j + 1]
        if a == "*":
            left += [(i + 1, j)] + [(i, j + 1)] * len(b)
        if b == "*":
            left += [(i, j + 1)] + [(i + 1, j)] * len(a)
        if a and b and "*" not in (a, b) and (a == b or "?" in (a, b)):
            left.append((i + 1, j + 1))
    return False


class Reservation:
    def __init__(self, pattern, host, pid, dies):
        self.pattern, self.host, self.pid = pattern, host, pid
        self.count = 1
        self.process = os.pidfd_open(pid) if dies else None

    def is_dead(self):
        """A killed process counts as dead even if its parent hasn't noticed."""
        return self.process is not None and bool(select.select([self.process], [], [], 0)[0])

    def close(self):
        if self.process is not None:
            os.close(self.process)


def this_host():
    return os.environ.get("HOST") or socket.gethostname()


class Reservations:
    def __init__(self):
        self.held = []

    def reserve(self, host, pid, dies, pattern):
        """None when granted, else who holds it."""
        self._drop(Reservation.is_dead)
        for other in self.held:
            if overlap(pattern, other.pattern):
                return other
        self._add(host, pid, dies, pattern)
        return None

    def use(self, host, pid, dies, pattern):
        for other in self.held:
            if (other.host, other.pid, other.pattern) == (host or this_host(), pid, pattern):
                other.count += 1
                return
        self._add(host, pid, dies, pattern)

    def release(self, host, pid, pattern):
        for other in self.held:
            if (other.host, other.pid, other.pattern) == (host or this_host(), pid, pattern):
                other.count -= 1
        self._drop(lambda one: one.count == 0)

    def free(self, host, pid, pattern):
        self._drop(
            lambda one: (one.host, one.pid) == (host or this_host(), pid) and overlap(pattern, one.pattern)
        )

    def __str__(self):
        return "".join(f"{one.pattern}\t{one.host}\t{one.pid}\t{one.count}\n" for one in self.held)

    def _add(self, host, pid, dies, pattern):
        try:
            self.held.append(Reservation(pattern, host or this_host(), pid, dies))
        except ProcessLookupError:
            pass  # died before it got its answer

    def _drop(self, condition):
        for one in [one for one in self.held if condition(one)]:
            one.close()
            self.held.remove(one)
