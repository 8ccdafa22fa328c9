#include "works/download_run.h"
