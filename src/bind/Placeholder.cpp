namespace quarvel {}
