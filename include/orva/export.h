// Marks the functions that liborva.so exports. All others are hidden.
#pragma once

#define ORVA_API __attribute__((visibility("default")))
