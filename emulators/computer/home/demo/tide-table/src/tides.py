"""Heights of the tide, by the rule that it rises and falls like a cosine."""

from math import cos, pi

PERIOD = 745  # minutes from one high water to the next


def height(minute, high_water, low=0.4, high=4.2):
    """Metres of water at this minute of the day."""
    middle, swing = (high + low) / 2, (high - low) / 2
    return middle + swing * cos(2 * pi * (minute - high_water) / PERIOD)


def can_leave(minute, high_water, draught):
    """Whether a ferry of this draught floats over the sill."""
    return height(minute, high_water) > draught + 0.5
