#include "works/upload_run.h"
