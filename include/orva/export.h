// Marks what liborva.so shows to a host program; everything else in it is hidden.
#pragma once

#define ORVA_API __attribute__((visibility("default")))
